import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { expect, onTestFinished, test } from "vitest";
import type { BridgeError } from "../context.ts";
import { folderIdentity } from "./entry-status.ts";
import { BridgeFiles } from "./bridge-files.ts";

const requests = Number(process.env.ZUNDRA_TEST_RACES ?? 2000);

/** Swaps a folder and a link, as fast as it can, and so that one of them is always there. */
const swapper = `
my $call = $ARGV[0] + 0;
my ($way, $link) = ("way", "link");
$| = 1;
print "ready";
syscall($call, -100, $way, -100, $link, 2) while getppid() != 1;`;
/** The system's call for it. */
const swapCall = { x64: "316", arm64: "276" }[process.arch as string];

test.runIf(process.platform === "linux" && swapCall)(
  "whatever is swapped for a link meanwhile, no request leads outside",
  async () => {
    const place = realpathSync(mkdtempSync(join(tmpdir(), "zundra-races-")));
    const [root, outside] = [join(place, "root"), join(place, "outside")];
    mkdirSync(join(root, "way/in"), { recursive: true });
    mkdirSync(join(outside, "in"), { recursive: true });
    for (const folder of ["", "in"]) {
      writeFileSync(join(outside, folder, "file"), "outside");
      writeFileSync(join(outside, folder, "only-outside"), "outside");
      writeFileSync(join(root, "way", folder, "file"), "inside");
    }
    symlinkSync(outside, join(root, "link"));
    const identity = folderIdentity(root);
    const files = new BridgeFiles({ root, identity, policy: "cloud" });
    const other = spawn("perl", ["-e", swapper, String(swapCall)], { cwd: root });
    onTestFinished(async () => {
      const ended = once(other, "exit");
      other.kill("SIGKILL");
      await Promise.all([ended, files.close()]);
      rmSync(place, { recursive: true });
    });
    await once(other.stdout, "data");

    const data = Buffer.from("new").toString("base64");
    const calls = [
      (path: string) => files.call("read", { path: `${path}/file` }),
      (path: string) => files.call("readRange", { path: `${path}/file`, offset: 0, length: 99 }),
      (path: string) => files.call("list", { directory: path }),
      (path: string) => files.call("list", { directory: "way", recursive: path !== "way" }),
      (path: string, index: number) =>
        files.call("write", { path: `${path}/${index}`, data, expectedHash: null }),
      (path: string) =>
        files.call("write", { path: `${path}/file`, data: null, expectedHash: sha256("outside") }),
      (path: string, index: number) =>
        files.call("writeSymlink", { path: `${path}/l${index}`, target: "file" }),
    ];
    const answers: string[] = [];
    const codes: string[] = [];
    for (let index = 0; index < requests; index += 1) {
      const path = index % 2 === 0 ? "way" : "way/in";
      try {
        answers.push(JSON.stringify(await calls[index % calls.length]?.(path, index)));
      } catch (error) {
        codes.push((error as BridgeError).code);
      }
    }
    // Otherwise nobody was in anybody's way.
    expect(Math.min(answers.length, codes.length)).toBeGreaterThan(requests / 100);
    const content = Buffer.from("outside").toString("base64").slice(0, 8);
    const fromOutside = (answer: string) =>
      ["only-outside", content].some((text) => answer.includes(text));
    expect(answers.filter(fromOutside)).toEqual([]);
    expect(codes.filter((code) => !/^(?:scope|missing|conflict|failed)$/.test(code))).toEqual([]);
    for (const folder of [outside, join(outside, "in")]) {
      expect(readdirSync(folder).filter((name) => name !== "in")).toEqual(["file", "only-outside"]);
      expect(readFileSync(join(folder, "file"), "utf8")).toBe("outside");
    }
  },
  300_000,
);
