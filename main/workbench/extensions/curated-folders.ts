import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { replaceFile } from "@zundra/system/replace-file";

const marker = ".zundra-curated-skill";
/** All that earlier versions wrote into the marker. */
const formerReceipt = "1\n";
const receiptOf = (text: string) => `sha256:${sha256(text)}\n`;

const statusOf = (path: string) => lstatSync(path, { throwIfNoEntry: false });

function readRegular(path: string): string | undefined {
  const status = statusOf(path);
  if (!status) return undefined;
  if (!status.isFile()) throw redirected();
  return readFileSync(path, "utf8");
}

const redirected = () =>
  new Error("A curated skill path was redirected; its files were preserved.");

/**
 * Brings a skill of ours up to date. Its receipt tells what we wrote last: a text that the user has changed
 * is never touched, nor is a folder that isn't ours.
 */
export function materializeSkillBundle(folder: string, text: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!statusOf(folder)?.isDirectory()) throw redirected();
  const file = join(folder, "SKILL.md");
  const receipt = readRegular(join(folder, marker));
  const isOurs =
    receipt === undefined || receipt === formerReceipt || /^sha256:[\da-f]{64}\n$/.test(receipt);
  if (!isOurs) return;
  const written = readRegular(file);
  if (written === undefined) writeFileSync(file, text, { mode: 0o600, flag: "wx" });
  else if (written !== text) {
    if (receipt !== receiptOf(written)) return;
    const { mode } = lstatSync(file);
    replaceFile(file, text);
    chmodSync(file, mode & 0o777);
  }
  if (receipt !== receiptOf(text)) {
    writeFileSync(join(folder, marker), receiptOf(text), { mode: 0o600 });
  }
}

/** Removes a skill of an earlier version, unless the user has changed it or put something beside it. */
export function retireCuratedSkill(folder: string): void {
  const file = join(folder, "SKILL.md");
  const isWhole =
    statusOf(folder)?.isDirectory() &&
    [file, join(folder, marker)].every((path) => statusOf(path)?.isFile());
  if (!isWhole) return;
  const isUnchanged =
    readFileSync(join(folder, marker), "utf8") === receiptOf(readFileSync(file, "utf8"));
  if (!isUnchanged) return;
  rmSync(file);
  rmSync(join(folder, marker));
  if (readdirSync(folder).length === 0) rmdirSync(folder);
}
