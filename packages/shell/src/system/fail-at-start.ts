import { runTool } from "./run.ts";

/** Shows a message with the first tool that is there. */
const linuxScript = `
if command -v zenity; then exec zenity --error --no-markup --title="$1" --text="$2"; fi
if command -v kdialog; then exec kdialog --title "$1" --error "$2"; fi
if command -v notify-send; then exec notify-send "$1" "$2"; fi
exec xmessage -center "$1: $2"`;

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
  else if (DISPLAY || WAYLAND_DISPLAY) show("sh", "-c", linuxScript, "sh", title, text);
  process.exit(1);
}
