import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import {
  formatWindowsOsVersion,
  linuxVersion,
  mapMacModelIdentifier,
  nameOfHost,
  normalizeCpuModel,
} from "./device-info.ts";
import {
  deriveDesktopMachineKey,
  ownAnchor,
  parseMacHardwareUuid,
  parseMacPlatformUuid,
  parseWindowsMachineGuid,
} from "./machine-key.ts";

test.each([
  [formatWindowsOsVersion, "10.0.22000", "Windows 11"],
  [formatWindowsOsVersion, "10.0.19045", "Windows 10"],
  [formatWindowsOsVersion, "6.3.9600", "Windows"],
  [normalizeCpuModel, "Intel(R) Core(TM) i7-9750H CPU", "Intel Core i7"],
  [normalizeCpuModel, "Intel(R) Core(TM) Ultra 7 155H", "Intel Core Ultra 7"],
  [normalizeCpuModel, "AMD Ryzen AI 9 HX 370", "AMD Ryzen AI 9"],
  [normalizeCpuModel, "AMD Ryzen 9 5950X 16-Core Processor", "AMD Ryzen 9"],
  [normalizeCpuModel, "apple m3 max", "Apple M3 max"],
  [mapMacModelIdentifier, "MacBookPro18,3", "MacBook Pro"],
  [mapMacModelIdentifier, "MacBook10,1", "MacBook"],
  [mapMacModelIdentifier, "Mac14,2", undefined],
  [nameOfHost, "studio.local", "studio"],
  [nameOfHost, "", "Desktop"],
  [linuxVersion, 'NAME="Debian GNU/Linux"\nVERSION_ID="12"\n', "Debian GNU/Linux 12"],
  [linuxVersion, "PRETTY_NAME='Arch Linux'\n", "Arch Linux"],
  [linuxVersion, "", "Linux"],
  [parseMacPlatformUuid, '  "IOPlatformUUID" = "ab12cd34-ef"', "AB12CD34-EF"],
  [parseMacHardwareUuid, "  Hardware UUID: ab12cd34-ef\n  More: 1", "AB12CD34-EF"],
  [parseWindowsMachineGuid, "  MachineGuid    REG_SZ    ab12cd34-ef\r\n", "AB12CD34-EF"],
  [parseWindowsMachineGuid, "  MachineGuid    REG_SZ    00000000-00\r\n", undefined],
])("%o reads %j", (read, given, found) => {
  expect(read(given)).toBe(found);
});

test("a processor without a name is known by its kind", () => {
  expect([normalizeCpuModel("", "arm64"), normalizeCpuModel("", "x64")]).toEqual(["ARM64", "x64"]);
});

test("a computer has one key for each account, and keeps its own anchor where the system has none", async () => {
  const home = mkdtempSync(join(tmpdir(), "anchor-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const keys = await Promise.all(
    ["ada", " ada ", "ben", " "].map((uid) => deriveDesktopMachineKey(uid, home)),
  );
  expect(keys[0]).toMatch(/^[0-9a-f]{32}$/);
  expect(keys[1]).toBe(keys[0]);
  expect(keys[2]).not.toBe(keys[0]);
  expect(keys[3]).toBeUndefined();

  const path = join(home, "device-anchor");
  writeFileSync(path, "no anchor\n");
  const anchor = ownAnchor(home);
  expect(ownAnchor(home)).toBe(anchor);
  expect(readFileSync(path, "utf8")).toBe(`${anchor}\n`);
  expect(statSync(path).mode & 0o777).toBe(0o600);
});
