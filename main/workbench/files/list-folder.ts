import type { Dirent } from "node:fs";
import { opendir } from "node:fs/promises";
import { nextStep } from "@zundra/system/steps";

const portion = 1000;

/** What is in a folder, however much, without holding up the program as `readdir` does. */
export async function listFolder(path: string): Promise<Dirent[]> {
  const entries: Dirent[] = [];
  for await (const entry of await opendir(path, { bufferSize: portion })) {
    if (entries.push(entry) % portion === 0) await nextStep();
  }
  return entries;
}
