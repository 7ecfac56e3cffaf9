/**
 * The companion's hidden document: it reads and writes the clipboard, whichever program has the
 * focus, and follows the system's colours.
 */
import type { ImageCalls, PageCalls } from "./messages.ts";
import { tell } from "./tell.ts";

/** Gives what `read` finds in the clipboard. */
async function paste<Found>(read: (data: DataTransfer) => Found): Promise<Found> {
  let found: { value: Found } | undefined;
  const onPaste = (event: ClipboardEvent) => {
    event.preventDefault();
    if (event.clipboardData) found = { value: read(event.clipboardData) };
  };
  document.addEventListener("paste", onPaste, { once: true });
  document.body.focus();
  document.execCommand("paste");
  document.removeEventListener("paste", onPaste);
  if (!found) throw new Error("The clipboard can't be read.");
  return found.value;
}

const toBytes = (base64: string) => Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));

const dark = matchMedia("(prefers-color-scheme: dark)");

const companion: PageCalls & ImageCalls = {
  greet: () => tell({ type: "page-ready", dark: dark.matches }),
  readText: () => paste((data) => data.getData("text/plain")),
  readHtml: () => paste((data) => data.getData("text/html")),
  readImage: () =>
    paste(
      (data) => [...data.items].find(({ type }) => type === "image/png")?.getAsFile() ?? undefined,
    ),
  writeText: (text: string) => navigator.clipboard.writeText(text),
  async writeImage(base64: string): Promise<void> {
    const image = new Blob([toBytes(base64)], { type: "image/png" });
    await navigator.clipboard.write([new ClipboardItem({ "image/png": image })]);
  },
  async toPng(base64: string): Promise<Blob | undefined> {
    const image = await createImageBitmap(new Blob([toBytes(base64)])).catch(() => undefined);
    if (!image) return undefined;
    const canvas = new OffscreenCanvas(image.width, image.height);
    canvas.getContext("bitmaprenderer")?.transferFromImageBitmap(image);
    return canvas.convertToBlob({ type: "image/png" });
  },
};
Object.assign(globalThis, { companion });

document.body.contentEditable = "true";

// A hidden document hears of no change, but knows it when it is asked.
let wasDark = dark.matches;
setInterval(() => {
  if (dark.matches === wasDark) return;
  wasDark = dark.matches;
  tell({ type: "dark", dark: wasDark });
}, 1000);
companion.greet();
