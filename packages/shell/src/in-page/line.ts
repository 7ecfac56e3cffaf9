/**
 * The page's end of the line to the main process. Runs in the isolated world of every frame, where
 * no page code can reach it; only the top frame gets the bridge and the layer.
 */
import type { LayerScriptSide } from "./layer-line.ts";
import { expectFiles } from "./expect-files.ts";
import { returnFocus } from "./frame-focus.ts";
import {
  blockingCallPath,
  tooLarge,
  type BlockingCall,
  type FileForm,
  type FromPage,
  type Outcome,
  type ShellLine,
  type ToLayer,
} from "./messages.ts";
import { guardFrame, guardPage } from "./page-guard.ts";
import { awaitLine, type PrivateLine } from "./private-line.ts";
import { TaskQueue } from "./task-queue.ts";
import { markPage, watchTitleBar } from "./title-bar.ts";
import { watchTitle } from "./watch-title.ts";

declare const tellShell: (json: string) => void;
/** Of the program's own pages; the text around this script brings it. */
declare const origins: readonly string[];

const tell = (message: FromPage) => tellShell(JSON.stringify(message));

const failure = (error: string) => JSON.stringify({ error } satisfies Outcome);

/** Asks with a request that halts the page until it is answered. */
function callBlocking(token: string, json: string): string {
  try {
    const { channel, args } = JSON.parse(json) as Omit<BlockingCall, "token">;
    const request = new XMLHttpRequest();
    request.open("POST", location.origin + blockingCallPath, false);
    request.send(JSON.stringify({ token, channel, args } satisfies BlockingCall));
    if (request.status === 200) return request.responseText;
    if (request.status === tooLarge) return failure("The answer is too large.");
  } catch {
    // The program is gone.
  }
  return failure("The program did not answer.");
}

/** A part may begin with a letter that elsewhere tells the order of bytes. */
const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/** One after the other, so that the main process has time for others. */
async function fetchText(paths: readonly string[]): Promise<string> {
  let text = "";
  for (const path of paths) {
    const response = await fetch(location.origin + path);
    if (!response.ok || !response.body) throw new Error("A part of the message is gone.");
    const unpacked = response.body.pipeThrough(new DecompressionStream("gzip"));
    text += decoder.decode(await new Response(unpacked).arrayBuffer());
  }
  return text;
}

/** The file is gone soon, so it is read whole. */
async function addressOf(file: File, { type, address }: FileForm): Promise<string> {
  if (address === "blob") {
    return URL.createObjectURL(new Blob([await file.arrayBuffer()], { type }));
  }
  const reader = new FileReader();
  reader.readAsDataURL(file.slice(0, file.size, type));
  return new Promise((resolve, reject) => {
    reader.addEventListener("load", () => resolve(reader.result as string));
    reader.addEventListener("error", () => reject(reader.error ?? new Error("Unreadable file.")));
  });
}

function openTopFrame(): void {
  const queue = new TaskQueue();
  const token = crypto.randomUUID();
  let bridge: PrivateLine | undefined;
  let isWatched = false;

  const layer: LayerScriptSide = {
    send: (message) => tell({ kind: "layer", message }),
    receive: () => undefined,
  };

  async function receiveForLayer({ id, message }: ToLayer): Promise<void> {
    try {
      const value = await layer.receive(message);
      if (id !== undefined) tell({ kind: "layer-answer", id, outcome: { value } });
    } catch (error) {
      if (id === undefined) reportError(error);
      else tell({ kind: "layer-answer", id, outcome: { error: String(error) } });
    }
  }

  const receivers = {
    bridge: (json: string) => bridge?.send("to-bridge", json),
    layer: (json: string) => void receiveForLayer(JSON.parse(json) as ToLayer),
  };

  const shellLine: ShellLine = {
    bridge: (json) => queue.run(() => receivers.bridge(json)),
    layer: (json) => queue.run(() => receivers.layer(json)),
    fetched: (receiver, paths) =>
      queue.run(() => {
        const release = queue.block();
        void fetchText(paths).then(receivers[receiver]).catch(reportError).finally(release);
      }),
    fileInput: () =>
      Object.assign(document.createElement("input"), { type: "file", multiple: true }),
    async answerWithFiles(json, { files }, forms) {
      const addresses = await Promise.all(
        Array.from(files ?? [], (file, at) => addressOf(file, forms[at] as FileForm)),
      );
      queue.run(() => {
        for (const address of addresses) bridge?.send("text", address);
        receivers.bridge(json);
      });
    },
    askBeforeLeaving: guardPage(tell),
    setTitleBar(bar) {
      markPage(bar);
      if (isWatched) return;
      isWatched = true;
      watchTitleBar((bar) => tell({ kind: "title-bar", bar }));
    },
  };

  awaitLine((line) => {
    // Another site, where no bridge script has come before, may offer a line of its own.
    if (!origins.includes(location.origin)) return;
    bridge = line;
    line.listen("to-shell", tellShell);
    line.listen("blocking-call", (json) => line.send("answer", callBlocking(token, json)));
    // Nothing may run in the page in the middle of the call that it halts in.
    line.listen("halt", () => {
      const release = queue.block();
      line.listenOnce("moving", () => queueMicrotask(release));
      tell({ kind: "file-path" });
    });
  });
  tell({ kind: "opened", token });
  watchTitle((title) => tell({ kind: "title", title }));
  expectFiles((expected) => tell({ kind: "files-expected", expected }));

  Object.assign(globalThis, { shellLine, zundraLayer: layer });
}

guardFrame(tell);
if (window === window.top) openTopFrame();
else Object.assign(globalThis, { returnFocus });
