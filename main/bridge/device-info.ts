import { readFile } from "node:fs/promises";
import { arch, cpus, hostname, release } from "node:os";
import { askSystem } from "./ask-system.ts";

/** What the user's other devices show of this computer. */
export interface LocalDeviceInfo {
  deviceName: string;
  platform: string;
  formFactor: "computer";
  osVersion?: string;
  hardware?: string;
  hardwareModel?: string;
  appVersion?: string;
}

let description: Promise<LocalDeviceInfo> | undefined;

export async function localDeviceInfo(appVersion = ""): Promise<LocalDeviceInfo> {
  description ??= describe();
  const version = appVersion.trim().slice(0, 64);
  return { ...(await description), ...(version && { appVersion: version }) };
}

async function describe(): Promise<LocalDeviceInfo> {
  const [name, osVersion, hardwareModel] = await Promise.all([
    computerName(),
    detectOsVersion(),
    detectMacHardwareModel(),
  ]);
  const hardware = normalizeCpuModel(cpus()[0]?.model)?.slice(0, 96);
  const platforms: Partial<Record<string, string>> = { darwin: "macos", win32: "windows" };
  return {
    deviceName: name.slice(0, 100),
    platform: platforms[process.platform] ?? process.platform,
    formFactor: "computer",
    ...(osVersion && { osVersion }),
    ...(hardware && { hardware }),
    ...(hardwareModel && { hardwareModel }),
  };
}

async function computerName(): Promise<string> {
  const given =
    process.platform === "darwin"
      ? await askSystem("/usr/sbin/scutil", ["--get", "ComputerName"], 1000)
      : "";
  return given.trim() || nameOfHost(hostname());
}

export const nameOfHost = (host: string): string =>
  host.replace(/\.local$/i, "").trim() || "Desktop";

async function detectOsVersion(): Promise<string | undefined> {
  if (process.platform === "win32") return formatWindowsOsVersion(release());
  if (process.platform === "darwin") {
    const version = await askSystem("/usr/bin/sw_vers", ["-productVersion"], 1000);
    return `macOS ${version.trim()}`.trim().slice(0, 64);
  }
  if (process.platform !== "linux") return undefined;
  return linuxVersion(await readFile("/etc/os-release", "utf8").catch(() => ""));
}

/** From what a Linux system tells of itself. */
export function linuxVersion(text: string): string {
  const valueOf = (key: string) => {
    const found = new RegExp(`^${key}=(?:"([^"]*)"|'([^']*)'|(.*))$`, "m").exec(text);
    return (found?.[1] ?? found?.[2] ?? found?.[3] ?? "").trim();
  };
  const name = valueOf("NAME");
  const version = valueOf("VERSION_ID");
  const whole = name && version ? `${name} ${version}` : valueOf("PRETTY_NAME");
  return whole.slice(0, 64) || "Linux";
}

export function formatWindowsOsVersion(kernel: string): string {
  const [major = 0, , build = 0] = kernel.split(".").map(Number);
  if (major !== 10) return "Windows";
  return build >= 22_000 ? "Windows 11" : "Windows 10";
}

async function detectMacHardwareModel(): Promise<string | undefined> {
  if (process.platform !== "darwin") return undefined;
  const query = ["-arc", "IOPlatformDevice", "-k", "product-name"];
  const listed = await askSystem("/usr/sbin/ioreg", query, 1000);
  const data = /<key>product-name<\/key>\s*<data>([^<]*)<\/data>/.exec(listed)?.[1] ?? "";
  const name = Buffer.from(data, "base64").toString().replace(/\0+$/, "").trim().slice(0, 96);
  return (
    name || mapMacModelIdentifier(await askSystem("/usr/sbin/sysctl", ["-n", "hw.model"], 1000))
  );
}

/** The longer of two that begin alike stands first. */
const macFamilies = [
  ["MacBookPro", "MacBook Pro"],
  ["MacBookAir", "MacBook Air"],
  ["MacBook", "MacBook"],
  ["Macmini", "Mac mini"],
  ["MacStudio", "Mac Studio"],
  ["MacPro", "Mac Pro"],
  ["iMac", "iMac"],
] as const;

export function mapMacModelIdentifier(identifier: string): string | undefined {
  const wanted = identifier.trim().toLowerCase();
  return macFamilies.find(([prefix]) => wanted.startsWith(prefix.toLowerCase()))?.[1];
}

/** Makers' names of processors, and what is left of them. The first that fits counts. */
const processors: readonly (readonly [pattern: RegExp, name: (found: string) => string])[] = [
  [/\bapple m\d+(?: (?:pro|max|ultra))?\b/i, (found) => found.replace(/^apple m/i, "Apple M")],
  [/\bintel core ultra \d+\b/i, (found) => `Intel Core Ultra ${lastWord(found)}`],
  [/\bintel core i[3579]\b/i, (found) => `Intel Core ${lastWord(found).toLowerCase()}`],
  [/\bintel xeon\b/i, () => "Intel Xeon"],
  [/\bamd ryzen ai \d+\b/i, (found) => `AMD Ryzen AI ${lastWord(found)}`],
  [/\bamd ryzen \d+\b/i, (found) => `AMD Ryzen ${lastWord(found)}`],
  [/\bamd epyc\b/i, () => "AMD EPYC"],
  [/\bamd threadripper\b/i, () => "AMD Threadripper"],
  [/\bsnapdragon x (?:elite|plus)\b/i, (found) => found],
];
const lastWord = (text: string) => text.slice(text.lastIndexOf(" ") + 1);

export function normalizeCpuModel(given = "", architecture: string = arch()): string | undefined {
  const model = given
    .replace(/\((?:r|tm|c)\)/gi, "")
    .replace(/\s+/g, " ")
    .trim();
  for (const [pattern, name] of processors) {
    const [found] = pattern.exec(model) ?? [];
    if (found !== undefined) return name(found);
  }
  return (architecture === "arm64" ? "ARM64" : architecture) || undefined;
}
