/** What the host page draws itself above pages of the web: their questions, and their pop-ups. */
import type { DialogEvent } from "./controlled-frame.ts";
import type { Area, HostWords } from "./messages.ts";

const styles = new CSSStyleSheet();
styles.replaceSync(`
  .panel {
    position: fixed; z-index: 4; app-region: no-drag; display: flex; flex-direction: column; box-sizing: border-box;
    color-scheme: light dark; color: light-dark(#1f1e1c, #e8e9eb);
    background: light-dark(#ffffff, #2b2d31); font: 13px/1.45 system-ui, sans-serif;
    border-radius: 10px; box-shadow: 0 0 0 1px light-dark(#0000001f, #ffffff1f), 0 12px 40px #00000059;
  }
  .question { gap: 12px; width: min(400px, calc(100vw - 32px)); padding: 16px; }
  .question[hidden] { display: none; }
  .origin { font-weight: 600; overflow-wrap: anywhere; }
  .message { max-height: 40vh; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; }
  .buttons { display: flex; justify-content: end; gap: 8px; }
  button, input {
    font: inherit; color: inherit; min-height: 28px; padding: 0 12px; box-sizing: border-box;
    border: 1px solid light-dark(#00000026, #ffffff26); border-radius: 6px; background: transparent;
  }
  button:hover { background: light-dark(#0000000d, #ffffff14); }
  button.main { color: #fff; background: #2b5fd9; border-color: transparent; }
  :focus-visible { outline: 2px solid #6b96ff; outline-offset: 1px; }
  .popup { overflow: hidden; }
  .popup > header {
    flex: none; display: flex; align-items: center; gap: 8px; height: 36px;
    padding-inline: 12px 4px; border-bottom: 1px solid light-dark(#0000001a, #ffffff1a);
  }
  .popup .address { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; direction: ltr; }
  .popup header button { border: 0; width: 28px; padding: 0; }
  .popup > controlledframe { flex: 1; width: 100%; border: 0; }
`);

let words: HostWords = {
  language: "en",
  rightToLeft: false,
  ok: "OK",
  cancel: "Cancel",
  close: "Close",
};

export function useWords(now: HostWords): void {
  words = now;
  document.documentElement.lang = now.language;
  document.documentElement.dir = now.rightToLeft ? "rtl" : "ltr";
}

function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  className: string,
  text = "",
): HTMLElementTagNameMap[Name] {
  const made = document.createElement(name);
  made.className = className;
  made.textContent = text;
  return made;
}

function addStyles(): void {
  if (!document.adoptedStyleSheets.includes(styles)) document.adoptedStyleSheets.push(styles);
}

/** Where a page asks its user something. Its scripts stand still until there is an answer. */
export interface QuestionPanel {
  remove(): void;
  setShown(isShown: boolean): void;
  focus(): void;
}

interface QuestionOptions {
  /** Who asks, if not the page's host. */
  asker: string | undefined;
  answer: (yes: boolean, text?: string) => void;
  /** The user's hand is in it. */
  entered: () => void;
}

/** Asks in the middle of the page, while all else goes on. */
export function askQuestion(
  { messageType, messageText, defaultPromptText, url }: DialogEvent,
  page: Area,
  { asker, answer, entered }: QuestionOptions,
): QuestionPanel {
  addStyles();
  const panel = element("div", "panel question");
  panel.role = "alertdialog";
  panel.ariaLabel = messageText;
  const field = element("input", "answer");
  field.value = defaultPromptText;
  const cancel = element("button", "", words.cancel);
  const ok = element("button", "main", words.ok);
  const buttons = element("div", "buttons");
  buttons.append(...(messageType === "alert" ? [ok] : [cancel, ok]));
  // A page that has no host has another name at least.
  const host = (URL.canParse(url) && new URL(url).host) || url;
  panel.append(element("div", "origin", asker ?? host), element("div", "message", messageText));
  if (messageType === "prompt") panel.append(field);
  panel.append(buttons);
  const agree = () => answer(true, messageType === "prompt" ? field.value : undefined);
  ok.addEventListener("click", agree);
  cancel.addEventListener("click", () => answer(false));
  field.addEventListener("keydown", ({ key, isComposing }) => {
    if (key === "Enter" && !isComposing) agree();
  });
  panel.addEventListener("keydown", ({ key, isComposing }) => {
    if (key === "Escape" && !isComposing) answer(false);
  });
  panel.addEventListener("focusin", entered);
  document.body.append(panel);
  // Beside its page it would pass for a question of somebody else.
  panel.style.maxWidth = `${page.width}px`;
  panel.style.maxHeight = `${page.height}px`;
  const top = Math.min(80, page.height / 4, page.height - panel.offsetHeight);
  panel.style.left = `${page.x + (page.width - panel.offsetWidth) / 2}px`;
  panel.style.top = `${page.y + top}px`;
  return {
    remove: () => panel.remove(),
    setShown: (isShown) => (panel.hidden = !isShown),
    focus() {
      if (!panel.contains(document.activeElement)) (messageType === "prompt" ? field : ok).focus();
    },
  };
}

export interface PopupPanel {
  root: HTMLElement;
  setAddress(address: string): void;
}

/** A frame for a pop-up, under the address of its page. */
export function makePopup(
  frame: HTMLElement,
  size: Pick<Area, "width" | "height">,
  onClose: () => void,
): PopupPanel {
  addStyles();
  const root = element("section", "panel popup");
  const address = element("span", "address");
  const close = element("button", "", "✕");
  close.ariaLabel = words.close;
  close.title = words.close;
  close.addEventListener("click", onClose);
  const header = element("header", "");
  header.append(address, close);
  root.append(header, frame);
  const { style } = root;
  const width = `min(${size.width}px, 100vw - 48px)`;
  const height = `min(${size.height + 36}px, 100vh - 64px)`;
  style.width = width;
  style.height = height;
  style.left = `calc(50vw - ${width} / 2)`;
  style.top = `max(44px, 50vh - ${height} / 2)`;
  return {
    root,
    setAddress(text) {
      address.textContent = text;
      address.title = text;
    },
  };
}
