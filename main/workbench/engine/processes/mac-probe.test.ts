import { realpathSync, statSync } from "node:fs";
import type { run as runProgram } from "@zundra/system/run";
import { expect, test } from "vitest";
import { macProbe } from "./mac-probe.ts";

const binary = realpathSync(process.execPath);
const { ino } = statSync(binary, { bigint: true });
const began = `Fri Jan  1 10:00:00 2027     ${binary}`;

/** What the system's tools say, by the beginning of what they are asked. */
function probe(said: Record<string, string>) {
  const run = async (file: string, args: readonly string[]) => {
    const asked = [file, ...args].join(" ");
    const [, stdout] = Object.entries(said).find(([words]) => asked.includes(words)) ?? [];
    return { code: stdout === undefined ? 1 : 0, stdout: Buffer.from(stdout ?? "") };
  };
  return macProbe(run as unknown as typeof runProgram);
}

const root = { pid: 40, identity: began, alive: () => true };
const worker = `   40    40 ${binary} acp --worker x`;
const files = `p41\nftxt\ni7\nn/usr/lib/dyld\nftxt\ni${ino}\nn${binary}\n`;
const family = {
  "-p 40 -o lstart": began,
  "-p 41 -o lstart": began,
  "pgrep -P 40": "41\n",
  "-p 41 -o ppid": worker,
  "-p 41 -d txt": files,
};

test("the session's worker is the child that runs the very same file", async () => {
  expect(await probe(family).sessionWorker(root, binary)).toMatchObject({ pid: 41 });
  for (const other of [
    { "-p 41 -o ppid": worker.replace("   40 ", "    1 ") },
    { "-p 41 -o ppid": worker.replace("--worker", "--work") },
    { "-p 41 -d txt": files.replace(`i${ino}`, "i7") },
  ]) {
    const found = probe({ ...family, ...other }).sessionWorker(root, binary);
    await expect(found).rejects.toThrow("a unique ACP session worker");
  }
  const later = { ...family, "-p 40 -o lstart": began.replace("10:", "11:") };
  await expect(probe(later).sessionWorker(root, binary)).rejects.toThrow("lost its owning");
});

test("a connection counts only with the engine's end first, and from the same process", async () => {
  const { signal } = new AbortController();
  const owns = (listed: string, identity = began) =>
    probe({ "-sTCP:ESTABLISHED": listed, "-p 40 -o lstart": identity }).ownsConnection(
      { remote: 5000, local: 80 },
      root,
      signal,
    );
  const line = "n127.0.0.1:5000->127.0.0.1:80";
  expect(await owns(`p40\nf5\n${line}`)).toBe(true);
  expect(await owns(`p40\nf5\nn127.0.0.1:80->127.0.0.1:5000`)).toBe(false);
  expect(await owns(`p40\nf5\n${line}\np41`)).toBe(false);
  expect(await owns(`p40\nf5\n${line}`, "another")).toBe(false);
});

test("only what can be reached from this computer alone is a port of the engine's service", async () => {
  const listed =
    "p40\nf5\nn127.0.0.1:900\nf6\nn*:901\nf7\nn[::1]:902\nf8\nn127.0.0.1:900\nf9\nn127.0.0.1:903";
  expect(await probe({ "-sTCP:LISTEN": listed }).listeningPorts?.(40)).toEqual([900, 903]);
});
