import { runTool } from "./run.ts";

/** Shows a message with the first tool that is there. */
const linuxScript = `
if command -v zenity; then exec zenity --error --no-markup --title="$1" --text="$2"; fi
if command -v kdialog; then exec kdialog --title "$1" --error "$2"; fi
if command -v notify-send; then exec notify-send "$1" "$2"; fi
exec xmessage -center "$3"`;

/** The one that every desktop has breaks no lines, and shows other letters than these as numbers. */
export const toPlainLines = (text: string): string =>
  text
    .normalize("NFKD")
    .replace(/\p{Mark}/gu, "")
    .replace(/[‘’]/g, "'")
    .replace(/[“”]/g, '"')
    .replace(/[–—]/g, "-")
    .replace(/[^\x20-\x7e\n]/g, "?")
    .replace(/(.{1,60})(?: +|$)/gm, "$1\n")
    .trimEnd();

const macScript = `on run argv
display alert (item 1 of argv) message (item 2 of argv)
end run`;

const show = (file: string, ...args: string[]) => void runTool(file, args).catch(() => {});

/** Tells why the program can't start, without any window of ours, and ends it. */
export function failAtStart(title: string, text: string): never {
  console.error(`${title}\n${text}`);
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform === "darwin") show("osascript", "-e", macScript, title, text);
  else if (process.platform === "win32") show("msg.exe", "*", `${title}\n\n${text}`);
  else if (DISPLAY || WAYLAND_DISPLAY) {
    show("sh", "-c", linuxScript, "sh", title, text, toPlainLines(`${title}\n\n${text}`));
  }
  process.exit(1);
}
