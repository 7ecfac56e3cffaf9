import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Writes an argument as the `Exec` line of a desktop entry wants it. */
const quote = (argument: string) =>
  `"${argument
    .replace(/["`$\\]/g, "\\$&")
    .replace(/\\/g, "\\\\")
    .replace(/%/g, "%%")}"`;

/**
 * Makes the program the handler of addresses with the scheme. Answers false where the system has no
 * way for a program that isn't installed.
 */
export function registerScheme(options: {
  scheme: string;
  name: string;
  /** What starts the program. */
  command: readonly string[];
  dataFolder: string;
  platform?: NodeJS.Platform;
}): boolean {
  const { scheme, name, command, dataFolder, platform = process.platform } = options;
  if (platform !== "linux" || !/^[a-z][a-z\d+.-]*$/.test(scheme)) return false;
  const entry = `${scheme}-handler.desktop`;
  const folder = join(dataFolder, "applications");
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(
      join(folder, entry),
      [
        "[Desktop Entry]",
        "Type=Application",
        `Name=${name}`,
        `Exec=${command.map(quote).join(" ")} %u`,
        "NoDisplay=true",
        `MimeType=x-scheme-handler/${scheme};`,
        "",
      ].join("\n"),
    );
    execFileSync("xdg-mime", ["default", entry, `x-scheme-handler/${scheme}`], {
      stdio: "ignore",
      timeout: 10_000,
    });
    return true;
  } catch {
    return false;
  }
}
