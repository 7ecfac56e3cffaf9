/**
 * The page around the pages of a window: the program's lies above those of the web, and has a hole where one
 * of them is shown. The main process calls what `host` has. Nothing else runs here, and no frame reaches it.
 */
import { isBrowserChord } from "../browser-chords.ts";
import type {
  ControlledFrame,
  DialogEvent,
  LoadAbortEvent,
  NewWindowEvent,
  PermissionEvent,
} from "./controlled-frame.ts";
import { openParts, pathAround } from "./holes.ts";
import { isModifier, pressOf, webKeyOf } from "../key-press.ts";
import type { Area, CoveredArea, FrameKind, FramePlace, FromHost, HostCalls } from "./messages.ts";
import { askQuestion, makePopup, useWords, type PopupPanel, type QuestionPanel } from "./panels.ts";

declare const tellShell: (json: string) => void;

const tell = (message: FromHost) => tellShell(JSON.stringify(message));

interface Frame {
  id: number;
  kind: FrameKind;
  element: ControlledFrame;
  place?: FramePlace;
  zoom: number;
  popup?: PopupPanel;
  opener?: number | undefined;
  /** Its page waits for the answer. */
  question?: OpenQuestion;
  /** What its page asks is answered with no, and nobody hears of it. */
  isSilent?: boolean;
}

interface OpenQuestion {
  id: number;
  event: DialogEvent;
  /** Where the user sees it. */
  panel?: QuestionPanel;
}

const frames = new Map<number, Frame>();
/** Gets the keys when the window does. */
let focused: ControlledFrame | undefined;
/** The frame whose keys come here. */
let keyless: number | undefined;
let scale = 1;
let nextScale = 1;
/** Menus and dialogs of the shell, which lie in the program's page. */
let layers: readonly CoveredArea[] = [];

function frameOf(id: number): Frame {
  const frame = frames.get(id);
  if (!frame) throw new Error("The frame has gone.");
  return frame;
}

function program(): Frame {
  const found = [...frames.values()].find(({ kind }) => kind === "program");
  if (!found) throw new Error("The program’s page has gone.");
  return found;
}

/** A click into a page takes the keyboard there, and this document doesn't notice. */
function giveFocus(element: ControlledFrame): void {
  element.blur();
  element.focus();
}

/** Nothing in this page wants the keys. */
const hasKeyboard = () => document.hasFocus() && document.activeElement === document.body;

const questions = new Map<number, (yes: boolean, text?: string) => void>();
/** Of pages that have crashed. The browser ends with an answer to one, also with that which a lost event gives. */
const unanswerable: OpenQuestion[] = [];
let lastQuestion = 0;

/** The page waits until the main process has answered, or the frame is gone. */
function ask(answer: (yes: boolean, text?: string) => void): number {
  lastQuestion += 1;
  questions.set(lastQuestion, answer);
  return lastQuestion;
}

/**
 * The browser draws an edge around a window that isn't maximised. The program's page lies below it, too, so
 * that nothing that it shows moves when the edge goes.
 */
const edge = () => Math.max(0, (outerWidth - innerWidth) / 2);

const inProgram = ({ x, y, width, height, radius = 0 }: CoveredArea): CoveredArea => ({
  radius: radius * scale,
  x: x * scale,
  y: y * scale,
  width: width * scale,
  height: height * scale,
});

const inWindow = ({ x, y, width, height }: Area): Area => ({
  x: x * scale - edge(),
  y: y * scale - edge(),
  width: width * scale,
  height: height * scale,
});

const standAt = ({ style }: HTMLElement, { x, y, width, height }: Area) =>
  Object.assign(style, {
    left: `${x}px`,
    top: `${y}px`,
    width: `${width}px`,
    height: `${height}px`,
  });

function layOut({ kind, element, place }: Frame): void {
  if (kind === "program") {
    standAt(element, {
      x: -edge(),
      y: -edge(),
      width: innerWidth + 2 * edge(),
      height: innerHeight + 2 * edge(),
    });
  } else if (kind === "tab") {
    // Whatever has no layout costs nothing.
    element.style.display = !place || place.state === "asleep" ? "none" : "block";
    // Those that work unseen lie there, too.
    element.style.zIndex = place?.state === "shown" ? "1" : "0";
    if (place) standAt(element, inWindow(place.bounds));
  }
}

/** Lets the page of the web be seen and clicked through the program's. */
function cutHole(): void {
  const all = [...frames.values()];
  const program = all.find(({ kind }) => kind === "program");
  const shown = all.find(({ place }) => place?.state === "shown")?.place;
  if (!program) return;
  program.element.style.clipPath =
    shown && nextScale === scale
      ? pathAround(inProgram(shown.bounds), [...shown.covered, ...layers].map(inProgram))
      : "";
  showQuestions();
  showPopups();
}

/** Nobody would know who asks above a dialog that hides the page. */
function showQuestions(): void {
  for (const { place, question } of frames.values()) {
    const isShown = place?.state === "shown";
    if (place) {
      question?.panel?.setShown(
        isShown && openParts(place.bounds, [...place.covered, ...layers]).length > 0,
      );
    }
  }
}

/** Nobody would know whose they are above another page. */
function showPopups(): void {
  for (const { popup, opener = 0 } of frames.values()) {
    const { state = "shown" } = frames.get(opener)?.place ?? {};
    if (popup) popup.root.style.visibility = state === "shown" ? "visible" : "hidden";
  }
}

function layOutAll(): void {
  for (const frame of frames.values()) layOut(frame);
  cutHole();
}

function useScale(): void {
  if (nextScale === scale) return;
  scale = nextScale;
  layOutAll();
}

/** In the order of their layers. */
const heights: Record<FrameKind, string> = { tab: "1", program: "2", popup: "auto" };

function listen(frame: Frame): void {
  const { id, kind, element } = frame;
  // The Tab key leads here, or we do. A click into the page isn't noticed.
  element.addEventListener("focus", () => {
    focused = element;
    if (kind !== "program") tell({ type: "entered", frame: id });
  });
  element.addEventListener("permissionrequest", (event) => {
    const { permission, origin, url = "", request } = event as PermissionEvent;
    if (kind === "program") {
      request.allow();
      return;
    }
    event.preventDefault();
    const question = ask((yes) => (yes ? request.allow() : request.deny()));
    const asking = origin ?? (URL.canParse(url) ? new URL(url).origin : "");
    tell({ type: "permission", frame: id, question, permission, origin: asking });
  });
  element.addEventListener("dialog", (event) => {
    const asked = event as DialogEvent;
    event.preventDefault();
    // The program has dialogs of its own: here a file in one of its frames would ask in its name.
    if (frame.isSilent || kind === "program") {
      asked.dialog.cancel();
      return;
    }
    const question = ask((yes, text) => {
      frame.question?.panel?.remove();
      delete frame.question;
      if (yes) asked.dialog.ok(text);
      else asked.dialog.cancel();
    });
    frame.question = { id: question, event: asked };
    const { messageType, messageText, defaultPromptText } = asked;
    tell({
      type: "dialog",
      frame: id,
      question,
      kind: messageType,
      message: messageText,
      suggestion: defaultPromptText,
    });
  });
  element.addEventListener("close", () => tell({ type: "closed", frame: id }));
  if (kind === "program") return;
  // Otherwise the browser remembers a zoom for each site, and whoever asks for one doesn't know.
  const zoomAlone = () => {
    const zoom = () => element.setZoom(frame.zoom);
    element
      .setZoomMode("per-view")
      .then(zoom)
      .catch(() => {});
  };
  element.addEventListener("loadcommit", zoomAlone);
  element.addEventListener("newwindow", (event) => {
    const { targetUrl, windowOpenDisposition, initialWidth, initialHeight } =
      event as NewWindowEvent;
    event.preventDefault();
    wanted.set(
      ask(() => (event as NewWindowEvent).window.discard()),
      event as NewWindowEvent,
    );
    tell({
      type: "window",
      frame: id,
      question: lastQuestion,
      address: targetUrl,
      disposition: windowOpenDisposition,
      width: initialWidth,
      height: initialHeight,
    });
  });
  element.addEventListener("audiostatechanged", (event) => {
    const { audible } = event as Event & { audible: boolean };
    tell({ type: "audible", frame: id, audible });
  });
  element.addEventListener("loadabort", (event) => {
    const { url, code, isTopLevel } = event as LoadAbortEvent;
    if (isTopLevel) tell({ type: "load-failed", frame: id, code, address: url });
  });
}

/** Windows that pages want, by their questions. */
const wanted = new Map<number, NewWindowEvent>();

/** After so many milliseconds the user may see that there is nothing yet. */
const longestUnseen = 1000;

/** A frame is white until something of its page is drawn. */
function showWhenDrawn(element: ControlledFrame): void {
  element.style.opacity = "0";
  const show = () =>
    requestAnimationFrame(() => requestAnimationFrame(() => (element.style.opacity = "")));
  const loaded = (event: Event) => {
    const { url, isTopLevel } = event as Event & { url: string; isTopLevel: boolean };
    if (!isTopLevel || url === "about:blank") return;
    element.removeEventListener("loadcommit", loaded);
    element.addEventListener("contentload", show, { once: true });
  };
  element.addEventListener("loadcommit", loaded);
  setTimeout(show, longestUnseen);
}

/** Lies above the program's page and lets clicks through, but where the window is moved. */
const strip = document.createElement("div");

function boxAt(box: Area, region: string): HTMLElement {
  const element = document.createElement("div");
  element.style.cssText = "position: fixed; pointer-events: none";
  element.style.setProperty("app-region", region);
  standAt(element, inWindow(box));
  return element;
}

/** The last place of all: Shift and Tab lead here from the first field of a page, and on to the program. */
const end = document.createElement("div");
end.tabIndex = 0;
end.style.outline = "none";
end.addEventListener("focus", () => giveFocus(program().element));

const host: HostCalls = {
  add(id, { kind, partition, leavesNothing, question, size, opener }) {
    const element = document.createElement("controlledframe") as ControlledFrame;
    const frame: Frame = { id, kind, element, zoom: 1, opener };
    element.partition = leavesNothing ? partition : `persist:${partition}`;
    element.style.cssText = `border: 0; z-index: ${heights[kind]}`;
    listen(frame);
    frames.set(id, frame);
    if (kind === "popup" && question !== undefined) {
      const event = wanted.get(question);
      if (!event) throw new Error("The page no longer wants a window.");
      const close = () => tell({ type: "closed", frame: id });
      frame.popup = makePopup(element, size ?? { width: 520, height: 720 }, close);
      document.body.append(frame.popup.root);
      questions.delete(question);
      wanted.delete(question);
      event.window.attach(element);
      showPopups();
      return;
    }
    element.style.position = "fixed";
    element.src = "about:blank";
    layOut(frame);
    document.body.append(element, end);
    if (kind !== "program") return;
    showWhenDrawn(element);
    strip.style.cssText = "position: fixed; z-index: 3";
    document.body.append(strip);
    tell({ type: "edge", edge: edge() });
    focused = element;
    element.focus();
  },
  remove(id) {
    const { element, popup, question } = frameOf(id);
    if (question) host.answer(question.id, false);
    frames.delete(id);
    if (keyless === id) keyless = undefined;
    (popup?.root ?? element).remove();
    cutHole();
  },
  act(id, act) {
    const frame = frameOf(id);
    const { element } = frame;
    if (act.name === "setZoom") {
      frame.zoom = act.value;
      void element.setZoom(act.value);
    } else if (act.name === "setAudioMuted") element.setAudioMuted(act.value);
    else void element[act.name]();
  },
  bringKeys(id) {
    const { element, question, place } = frameOf(id);
    // A page that has gone to sleep meanwhile can't take them.
    if (place?.state === "asleep") host.bringKeys(program().id);
    else if (question?.panel) question.panel.focus();
    else if (id === keyless) host.keepKeys(id);
    else giveFocus(element);
  },
  showQuestion(id, asker) {
    const { element, question } = frameOf(id);
    if (!question || question.panel) return;
    question.panel = askQuestion(question.event, element.getBoundingClientRect(), {
      asker,
      answer: (yes, text) =>
        tell({ type: "answered", frame: id, question: question.id, yes, text }),
      entered: () => tell({ type: "entered", frame: id }),
    });
    showQuestions();
  },
  silence(id, isSilent) {
    frameOf(id).isSilent = isSilent;
  },
  forgetQuestion(id) {
    const { question } = frameOf(id);
    if (!question) return;
    question.panel?.remove();
    questions.delete(question.id);
    unanswerable.push(question);
    delete frameOf(id).question;
  },
  keepKeys(id) {
    keyless = id;
    // Whichever it was, a focus that had still to come would take them back.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  },
  returnKeys(id) {
    if (keyless === id) keyless = undefined;
  },
  place(id, place) {
    useScale();
    const frame = frameOf(id);
    frame.place = place;
    layOut(frame);
    cutHole();
  },
  cover(areas) {
    layers = areas;
    // Beside a menu the mouse would scroll the page, and a click follow a link.
    const style = areas.length > 0 ? "none" : "";
    for (const { kind, element } of frames.values()) {
      if (kind === "tab") element.style.pointerEvents = style;
    }
    cutHole();
  },
  setScale(now) {
    // Places that were measured before would lie elsewhere, such as above a chat. New ones come in a moment.
    const hasPage = [...frames.values()].some(({ place }) => place?.state === "shown");
    nextScale = now;
    if (!hasPage) useScale();
    else {
      cutHole();
      setTimeout(useScale, 500);
    }
  },
  setBackground(id, color) {
    frameOf(id).element.style.background = color;
  },
  setAddress: (id, address) => frames.get(id)?.popup?.setAddress(address),
  answer(question, yes, text) {
    questions.get(question)?.(yes, text);
    questions.delete(question);
    wanted.delete(question);
  },
  async clear(id) {
    const kinds = ["cache", "cookies", "fileSystems", "indexedDB", "localStorage"];
    const all = Object.fromEntries(kinds.map((kind) => [kind, true]));
    await frameOf(id).element.clearData({ since: 0 }, all);
  },
  setTitle: (title) => {
    document.title = title;
  },
  setGround(color) {
    document.documentElement.style.background = color;
    document.body.style.background = color;
    document.querySelector("meta[name=theme-color]")?.setAttribute("content", color);
  },
  setTitleBar({ drag, used, color }) {
    if (color) host.setGround(color);
    strip.replaceChildren(
      ...drag.map((box) => boxAt(box, "drag")),
      ...used.map((box) => boxAt(box, "no-drag")),
    );
  },
  setWords: useWords,
};

// On its way here the window shows another document for a moment.
if (location.protocol === "isolated-app:") {
  Object.assign(globalThis, { host });
  // The browser asks before it closes the window, and the main process answers.
  window.addEventListener("beforeunload", (event) => event.preventDefault());
  window.addEventListener("focus", () => {
    // The Tab key, which leaves a page by way of this one, mostly goes on to the next by itself.
    setTimeout(() => {
      if (keyless !== undefined || !document.hasFocus()) return;
      const active = document.activeElement;
      const frame = [...frames.values()].find(({ element }) => element === active)?.element;
      if (frame) giveFocus(frame);
      else if (active === document.body) focused?.focus();
      // Since then its page may have been hidden, and takes none.
      if (document.activeElement === document.body) giveFocus(program().element);
    }, 20);
  });
  window.addEventListener("contextmenu", (event) => event.preventDefault());
  // While somebody answers a question here, the browser would close the window, or search in all of it.
  window.addEventListener("keydown", (event) => {
    const isChord = !isModifier(event) && isBrowserChord(event);
    const isLost = keyless !== undefined && hasKeyboard();
    if (isChord || isLost) event.preventDefault();
    if (keyless === undefined || !(isChord || event.key === "Escape")) return;
    tell({ type: "key", frame: keyless, key: webKeyOf(event), press: pressOf(event) });
  });
  const changed = () => tell({ type: "changed" });
  window.addEventListener("resize", () => {
    layOutAll();
    changed();
    tell({ type: "edge", edge: edge() });
  });
  document.addEventListener("visibilitychange", changed);
  matchMedia("(display-mode: fullscreen)").addEventListener("change", changed);
  document.addEventListener("DOMContentLoaded", () => tell({ type: "ready" }), { once: true });
}
