import { constants, type Dirent } from "node:fs";
import { copyFile, cp, mkdir, readdir, realpath, stat, symlink } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { nextStep } from "@zundra/system/steps";
import { isInside } from "../../../files/inside.ts";

const mostBytes = 1024 ** 3;

/** Copies what somebody else made: its files and folders, and of its links those that stay inside. */
export async function copyFolder(source: string, target: string): Promise<void> {
  const root = await realpath(source);
  let space = mostBytes;
  const copyAll = async (place: string): Promise<void> => {
    await mkdir(join(target, place), { recursive: true, mode: 0o700 });
    for (const entry of await readdir(join(root, place), { withFileTypes: true })) {
      await nextStep();
      if (entry.name !== ".git") await copyEntry(join(place, entry.name), entry);
    }
  };
  const copyEntry = async (place: string, entry: Dirent): Promise<void> => {
    const [from, to] = [join(root, place), join(target, place)];
    if (entry.isDirectory()) await copyAll(place);
    else if (entry.isSymbolicLink()) await copyLink(root, from, target, to);
    else if (entry.isFile()) {
      space -= (await stat(from)).size;
      if (space < 0) throw new Error("This plugin is larger than 1 GB.");
      await copyFile(from, to, constants.COPYFILE_FICLONE);
    }
  };
  await copyAll("");
}

async function copyLink(root: string, from: string, target: string, to: string): Promise<void> {
  const path = await realpath(from).catch(() => "");
  if (!isInside(root, path)) return;
  const copy = join(target, relative(root, path));
  const type = (await stat(path)).isDirectory() ? "dir" : "file";
  // Not everybody may make links on Windows.
  await symlink(relative(dirname(to), copy) || ".", to, type).catch(() =>
    cp(path, to, { recursive: true, dereference: true }),
  );
}
