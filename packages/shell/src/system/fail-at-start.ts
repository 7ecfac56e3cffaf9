import { runTool } from "./run.ts";

/** Shows a message with the first tool that is there, and runs the rest of its arguments if the user wants to. */
const linuxScript = `
title=$1 text=$2 lines=$3 again="Start again"
shift 3
if command -v zenity; then
  zenity --question --no-markup --title="$title" --text="$text" --ok-label="$again" --cancel-label=Close
elif command -v kdialog; then
  kdialog --title "$title" --yes-label "$again" --no-label Close --warningyesno "$text"
elif command -v notify-send; then
  notify-send "$title" "$text" && exit
else
  xmessage -center -buttons "$again:0,Close:1" -default "$again" "$lines"
fi && exec "$@"`;

/** The one that every desktop has breaks no lines, and shows other letters than these as numbers. */
const toPlainLines = (text: string): string =>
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

/** Tells why the program can't start, without any window of ours, and ends it. The user may start it again. */
export function failAtStart(title: string, text: string): never {
  console.error(`${title}\n${text}`);
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform === "darwin") show("osascript", "-e", macScript, title, text);
  else if (process.platform === "win32") show("msg.exe", "*", `${title}\n\n${text}`);
  else if (DISPLAY || WAYLAND_DISPLAY) {
    const lines = toPlainLines(`${title}\n\n${text}`);
    const ourselves = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
    show("sh", "-c", linuxScript, "sh", title, text, lines, ...ourselves);
  }
  process.exit(1);
}
