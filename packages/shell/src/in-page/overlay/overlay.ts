import type { LayerScriptSide } from "../layer-line.ts";
import { listenForAccelerators } from "./accelerators.ts";
import { drawChooser } from "./chooser.ts";
import { drawAbout, drawMessageBox } from "./dialogs.ts";
import { FileLine } from "./file-questions.ts";
import type { LayerWords } from "./labels.ts";
import { drawMenuBar, drawPopUpMenu } from "./menus.ts";
import type { ApplicationMenuMessage, FromScript, ToScript } from "./messages.ts";
import { type Draw, Stage } from "./stage.ts";

declare const zundraLayer: LayerScriptSide;

const send = (message: FromScript) => zundraLayer.send({ ...message });
const files = new FileLine(send);
let menu: ApplicationMenuMessage | undefined;
/** Where a menu was asked for last. By a key, one wants its first entry. */
let asked = { x: 0, y: 0, byKey: false };

const stage = new Stage((areas) => send({ type: "covered", areas }));

async function showMenu(words: LayerWords, draw: Draw<number>): Promise<number | undefined> {
  const item = await stage.showMenu(words, draw);
  send({ type: "menu-closed" });
  return item;
}

async function openMenuBar(): Promise<void> {
  if (!menu || menu.items.length === 0) return;
  const item = await showMenu(menu.words, drawMenuBar(menu.items));
  if (item !== undefined) send({ type: "menu-command", item });
}

type Receivers = {
  [Type in ToScript["type"]]: (message: Extract<ToScript, { type: Type }>) => unknown;
};

const receivers: Receivers = {
  "application-menu": (message) => {
    menu = message;
  },
  keys: ({ press }) => pressedInFrame(press),
  "file-answer": (message) => files.receive(message),
  "pop-up-menu": ({ words, items, at = asked, name }) =>
    showMenu(words, drawPopUpMenu(items, at, name)),
  "message-box": (request) => stage.showDialog(request.words, drawMessageBox(request)),
  about: (request) => stage.showDialog(request.words, drawAbout(request)),
  chooser: (request) =>
    stage.showDialog(request.words, drawChooser(request, files.of(request.chooser))),
};

async function receive(message: ToScript): Promise<unknown> {
  const receiver = receivers[message.type] as (message: ToScript) => unknown;
  return (await receiver(message)) ?? null;
}

for (const type of ["pointerdown", "contextmenu"] as const) {
  const remember = ({ clientX: x, clientY: y, pointerType }: PointerEvent) => {
    asked = { x, y, byKey: type === "contextmenu" && pointerType === "" };
  };
  window.addEventListener(type, remember, { capture: true });
}
const pressedInFrame = listenForAccelerators({
  keys: () => menu?.keys ?? [],
  use: (item) => send({ type: "menu-command", item }),
  opensWithAlt: () => menu?.opensWithAlt ?? false,
  openMenuBar: () => void openMenuBar(),
});
zundraLayer.receive = (message) => receive(message as unknown as ToScript);
send({ type: "ready" });
