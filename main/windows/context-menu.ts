import type {
  Clipboard,
  ContextMenuRequest,
  DesktopShell,
  MenuItem,
  PageContents,
} from "@zundra/shell/desktop-shell";
import { isImageCopied } from "../desktop/copied-image.ts";
import { inBackground } from "../in-background.ts";
import { t } from "../texts.ts";

const oneAddress = /^https?:\/\/\S+$/i;

/** Opens a menu with what can be done to the text under the pointer. */
export function offerContextMenu(
  contents: PageContents,
  { menus, clipboard }: Pick<DesktopShell, "menus" | "clipboard">,
): void {
  const open = async (request: ContextMenuRequest) => {
    const items = request.editable
      ? editMenu(request, await readClipboard(clipboard), contents)
      : copyMenu(request);
    const { x, y } = request;
    if (items.length > 0 && !contents.isDestroyed()) {
      await menus.popUp(contents.window, items, { x, y }, t("menu.edit"));
    }
  };
  contents.onContextMenu((request) => inBackground(open(request)));
}

interface Copied {
  hasImage: boolean;
  text: string;
}

async function readClipboard(clipboard: Clipboard): Promise<Copied> {
  try {
    const [hasImage, text] = await Promise.all([isImageCopied(clipboard), clipboard.readText()]);
    return { hasImage, text: text.trim() };
  } catch {
    // Another program may hold it.
    return { hasImage: false, text: "" };
  }
}

function copyMenu({ selectedText }: ContextMenuRequest): MenuItem[] {
  return selectedText.trim() ? [{ role: "copy", label: t("menu.copy") }] : [];
}

function editMenu(
  { canUndo, canRedo, canCut, canCopy, canPaste, canSelectAll }: ContextMenuRequest,
  { hasImage, text }: Copied,
  contents: PageContents,
): MenuItem[] {
  // Who copies an image on a web page gets its address along with it, and means the image.
  const pastesImage = hasImage && (!canPaste || text === "" || oneAddress.test(text));
  const paste = () => {
    if (pastesImage) contents.send("app:clipboard-paste");
    else contents.paste();
  };
  return [
    { role: "undo", label: t("menu.undo"), enabled: canUndo },
    { role: "redo", label: t("menu.redo"), enabled: canRedo },
    { type: "separator" },
    { role: "cut", label: t("menu.cut"), enabled: canCut },
    { role: "copy", label: t("menu.copy"), enabled: canCopy },
    { label: t("menu.paste"), enabled: canPaste || hasImage || text !== "", click: paste },
    { type: "separator" },
    { role: "select-all", label: t("menu.selectAll"), enabled: canSelectAll },
  ];
}
