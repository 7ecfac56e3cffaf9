import { createHmac, randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import {
  isValidDeviceAnchor,
  MACHINE_KEY_HEX_LENGTH,
  machineKeyMessage,
} from "@zundra/protocol/device-identity";
import { readCheckedFile } from "@zundra/system/read-file";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";
import { askSystem } from "./ask-system.ts";

/** What the system keeps for this computer. It never leaves this file; only digests of it do. */
let systemAnchor: string | undefined;

/** Tells this computer from the account's others, the same after each new installation. */
export async function deriveDesktopMachineKey(
  uid: string,
  home: string,
): Promise<string | undefined> {
  const key = uid.trim();
  if (!key) return undefined;
  systemAnchor ??= await findSystemAnchor();
  const anchor = systemAnchor ?? ownAnchor(home);
  if (anchor === undefined) return undefined;
  const hmac = createHmac("sha256", key).update(machineKeyMessage(process.platform, anchor));
  return hmac.digest("hex").slice(0, MACHINE_KEY_HEX_LENGTH);
}

async function findSystemAnchor(): Promise<string | undefined> {
  if (process.platform === "darwin") return macAnchor();
  if (process.platform === "win32") return windowsAnchor();
  for (const path of ["/etc/machine-id", "/var/lib/dbus/machine-id"]) {
    const id = (await readFile(path, "utf8").catch(() => "")).trim();
    if (isValidDeviceAnchor(id)) return id.toLowerCase();
  }
  return undefined;
}

async function macAnchor(): Promise<string | undefined> {
  const device = await askSystem("/usr/sbin/ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"], 3000);
  return (
    parseMacPlatformUuid(device) ??
    parseMacHardwareUuid(await askSystem("/usr/sbin/system_profiler", ["SPHardwareDataType"], 4000))
  );
}

async function windowsAnchor(): Promise<string | undefined> {
  const key = String.raw`HKLM\SOFTWARE\Microsoft\Cryptography`;
  const query = ["query", key, "/v", "MachineGuid"];
  const own = join(process.env.SystemRoot ?? String.raw`C:\Windows`, "System32", "reg.exe");
  for (const program of [own, "reg"]) {
    for (const args of [[...query, "/reg:64"], query]) {
      const guid = parseWindowsMachineGuid(await askSystem(program, args, 3000));
      if (guid) return guid;
    }
  }
  return undefined;
}

export const parseMacPlatformUuid = (text: string): string | undefined =>
  anchorIn(text, /"IOPlatformUUID" *= *"([^"\r\n]{8,128})"/i);

export const parseMacHardwareUuid = (text: string): string | undefined =>
  anchorIn(text, /Hardware +UUID *: *([^\r\n]{8,128})$/im);

export const parseWindowsMachineGuid = (text: string): string | undefined =>
  anchorIn(text, /MachineGuid +REG_SZ +([^\r\n]*)/i);

function anchorIn(text: string, pattern: RegExp): string | undefined {
  const anchor = pattern.exec(text)?.[1]?.trim();
  return isValidDeviceAnchor(anchor) ? anchor.toUpperCase() : undefined;
}

/** Where the system has none, one of our own takes its place, for as long as its file is there. */
export function ownAnchor(home: string): string | undefined {
  const path = join(home, "device-anchor");
  try {
    const kept = readCheckedFile(path, { maximumBytes: 1024 }).bytes.toString().trim();
    if (isValidDeviceAnchor(kept)) return kept;
  } catch {
    // There is none yet, or it is of no use.
  }
  try {
    const anchor = randomUUID();
    makeParentFolders(path);
    replaceFile(path, `${anchor}\n`);
    return anchor;
  } catch {
    return undefined;
  }
}
