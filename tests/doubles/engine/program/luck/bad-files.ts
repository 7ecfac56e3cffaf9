import {
  appendFileSync,
  copyFileSync,
  linkSync,
  lstatSync,
  readdirSync,
  renameSync,
  rmdirSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { transcriptOf } from "../conversation-store.ts";
import { stateFolder } from "../home.ts";
import type { Play } from "./moments.ts";

/** `value` names the file, from the home on. */
const toFile =
  (play: (file: string) => void): Play =>
  ({ home }, value) =>
    play(resolve(home, String(value)));

/** What may happen to files that the engine should leave alone. */
export const badFiles: Record<string, Play> = {
  changesFile: toFile((file) => appendFileSync(file, " ")),
  linksFile: toFile((file) => {
    renameSync(file, `${file}.moved`);
    symlinkSync(`${file}.moved`, file);
  }),
  secondLink: toFile((file) => linkSync(file, `${file}.second`)),
  /** The same bytes under the same name, but another file. */
  replacesFile: toFile((file) => {
    copyFileSync(file, `${file}.copy`);
    renameSync(`${file}.copy`, file);
  }),
  /** As the engine does of its own accord: its skills go to the configuration, and a link stays. */
  movesSkills: ({ home }) => {
    const [from, to] = [join(stateFolder(home), "skills"), join(home, ".gemini/config/skills")];
    if (lstatSync(from).isSymbolicLink()) return;
    for (const name of readdirSync(from)) renameSync(join(from, name), join(to, name));
    rmdirSync(from);
    symlinkSync(to, from);
  },
  badTranscript: ({ home, sessionId }) =>
    writeFileSync(transcriptOf(home, sessionId), "{ half a line", { flag: "a" }),
};
