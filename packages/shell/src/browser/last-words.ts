import { StartProblem } from "../start-problem.ts";

const screen = () => process.env.WAYLAND_DISPLAY ?? process.env.DISPLAY;

/** The last words of browsers that fail for a reason that their user can do something about. */
const known: [RegExp, (match: RegExpExecArray) => string][] = [
  [/Missing X server|[Ff]ailed to connect to Wayland/, () => `There is no screen at ${screen()}.`],
  [
    /No usable sandbox/,
    () => "The browser has no sandbox here. Install chromium-sandbox, then start again.",
  ],
  [/^spawn (.*) (?:ENOENT|EACCES)/, ([, file]) => `${file} can’t be started as a browser.`],
];

export function problemIn(lastWords: string): StartProblem | undefined {
  for (const [words, explain] of known) {
    const match = words.exec(lastWords);
    if (match) return new StartProblem(explain(match));
  }
  return undefined;
}
