import type { AttachmentItem } from "@zundra/protocol/records/attachment";
import { longestMessage } from "@zundra/protocol/records/chat-input";
import { UserError } from "@zundra/protocol/user-error";
import { useEffect, useMemo, useState } from "react";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import type { WorkspaceController } from "../../../store/workspace-controller.ts";
import { filesOf, foldersOf, holdsImage, isRealText, pathOf, withFiles } from "./dropped-files.ts";
import { replaceText } from "../prompt/field-text.ts";

const fields = "input, textarea, [contenteditable]:not([contenteditable=false])";

const promptField = () => document.querySelector<HTMLTextAreaElement>("textarea#prompt");

/** Turns what is dropped and pasted into attachments. */
function attaching(store: WorkspaceController) {
  const { chats } = store.api ?? {};
  const { attachFiles } = store.composer;

  /** Without files of its own `other` says where the picture is. */
  const attach = async (
    files: readonly File[],
    other: AttachmentItem | false,
    folders?: ReturnType<typeof foldersOf>,
  ) => {
    const use = async (items: AttachmentItem[]) => {
      if (items.length > 0) await attachFiles(items);
      else if (other) await attachFiles([other]);
    };
    try {
      await withFiles(files, chats, use, await folders);
    } catch (error) {
      store.notices.notifyError(error);
    }
  };

  /** Whether there was something to attach, or to refuse; plain text is left to the text field. */
  const paste = (transfer: DataTransfer, event: Event): boolean => {
    const files = filesOf(transfer);
    const html = transfer.getData("text/html");
    const text = transfer.getData("text/plain").trim();
    // Nobody could send it, and with so long a text the field is slow in everything.
    if (files.length === 0 && text.length > longestMessage) {
      event.preventDefault();
      store.notices.notifyError(new UserError("error.messageTooLong"));
      return true;
    }
    const isNames = files.length > 0 && text === files.map(({ name }) => name).join("\n");
    const isOnlyFiles = !isRealText(text) || isNames;
    const hasImage =
      (!isRealText(text) && holdsImage(html)) ||
      (isOnlyFiles && chats?.hasClipboardImage?.() === true);
    const mayHaveImage = text === "" && !chats?.hasClipboardImage;
    if (files.length === 0 && !hasImage && !mayHaveImage) return false;
    if (isOnlyFiles || files.some((file) => pathOf(file, chats))) event.preventDefault();
    const copied = { fromClipboard: true, ...(html && { html }) };
    void attach(files, (hasImage || text === "") && copied);
    return true;
  };

  const drop = (transfer: DataTransfer, event: { preventDefault: () => void }): void => {
    const files = filesOf(transfer);
    const html = transfer.getData("text/html");
    if (files.length === 0 && !holdsImage(html)) return;
    event.preventDefault();
    void attach(files, holdsImage(html) && { html }, foldersOf(transfer, files, chats));
  };

  /** Pasted while no field has the focus: it is meant for the message. */
  const pasteAnywhere = (event: ClipboardEvent): void => {
    const { clipboardData: transfer, target, defaultPrevented } = event;
    const isElsewhere = target instanceof Element && target.closest(fields);
    if (!transfer || defaultPrevented || isElsewhere || store.getSnapshot().settingsOpen) return;
    const prompt = promptField();
    // A modal dialog has the page for itself.
    if (!prompt || document.querySelector("[aria-modal=true]") || paste(transfer, event)) return;
    const text = transfer.getData("text/plain");
    if (!text) return;
    event.preventDefault();
    replaceText(prompt, text, [prompt.value.length, prompt.value.length]);
  };

  return { paste, drop, pasteAnywhere };
}

/** Files are meant for the message wherever they are dropped on the chat; what comes from a page only in its frame. */
function isWelcome({ dataTransfer, target }: DragEvent): boolean {
  const types = dataTransfer?.types ?? [];
  if (!types.includes("text/html")) return types.includes("Files");
  return target instanceof Element && target.closest(".composer-box") !== null;
}

/** Whether something is held over the chat that can be attached; and what the text field needs. */
export function useAttaching() {
  const { store } = useWorkspace();
  const [isOver, setOver] = useState(false);
  const { paste, drop, pasteAnywhere } = useMemo(() => attaching(store), [store]);

  useEffect(() => {
    document.addEventListener("paste", pasteAnywhere);
    const unsubscribe = store.api?.app?.onClipboardPaste?.(
      () => void store.composer.attachFiles([{ fromClipboard: true }]),
    );
    return () => {
      document.removeEventListener("paste", pasteAnywhere);
      unsubscribe?.();
    };
  }, [store, pasteAnywhere]);

  useEffect(() => {
    const chat = document.getElementById("chatWorkspace");
    const listening = new AbortController();
    const options = { signal: listening.signal };
    const hold = (event: DragEvent) => {
      const isHeld = isWelcome(event);
      setOver(isHeld);
      if (!isHeld || !event.dataTransfer) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
    };
    chat?.addEventListener("dragenter", hold, options);
    chat?.addEventListener("dragover", hold, options);
    const leave = ({ relatedTarget }: DragEvent) => {
      if (!(relatedTarget instanceof Node && chat?.contains(relatedTarget))) setOver(false);
    };
    chat?.addEventListener("dragleave", leave, options);
    const takeDropped = (event: DragEvent) => {
      setOver(false);
      if (event.dataTransfer && isWelcome(event)) drop(event.dataTransfer, event);
    };
    chat?.addEventListener("drop", takeDropped, options);
    return () => listening.abort();
  }, [drop]);
  return { isOver, paste };
}
