import type { Session } from "../browser/connection.ts";
import { FileAnswer } from "../file-answer.ts";
import type { FileForm, Outcome, ShellLine, ToBridge, ToLayer } from "../in-page/messages.ts";
import type { PageEvent } from "../page-event.ts";
import type { LentFiles } from "./lent-files.ts";
import { type Parcel, parcelsOf } from "./parcels.ts";

/** Above this many characters it is faster to let the page fetch a message. */
const longestMessage = 100_000;

/** Of long events, which may go to several pages. */
const eventParcels = new WeakMap<PageEvent, readonly Parcel[]>();

function parcelsOfEvent(event: PageEvent): readonly Parcel[] {
  const parcels = eventParcels.get(event) ?? parcelsOf(event.text);
  eventParcels.set(event, parcels);
  return parcels;
}

interface Options {
  session: Session;
  /** The world of the shown page where the line ends, if there is a page. */
  context: () => string | undefined;
  /** Keeps parcels until the page fetches them; gives their paths on the page's origin. */
  addParcels: (parcels: readonly Parcel[]) => string[];
  files: Pick<LentFiles, "lend">;
}

/** The main process's end of the line to a page. Messages arrive in the order of the calls. */
export class PageLine {
  readonly #options: Options;
  #batch: string[] = [];
  /** The layer's script is in every page: what comes between two pages is for the next one. */
  #held: ToLayer[] = [];

  constructor(options: Options) {
    this.#options = options;
  }

  /** Throws where the event can't be written as JSON. */
  event(event: PageEvent): void {
    if (this.#options.context()) this.#add("bridge", event.text, () => parcelsOfEvent(event));
  }

  /** Throws where the outcome can't be written as JSON. Files make it come later than other messages. */
  answer(id: number, outcome: Outcome): void {
    if (!this.#options.context()) return;
    const { value, files } = takeFiles(outcome);
    const places = files.map(({ place }) => place);
    const message: ToBridge = {
      kind: "answer",
      id,
      outcome: value,
      ...(places.length > 0 && { places }),
    };
    const text = JSON.stringify(message);
    if (files.length === 0) this.#add("bridge", text);
    else void this.#answerWithFiles(id, text, files, value);
  }

  toLayer(message: ToLayer): void {
    if (this.#options.context()) this.#add("layer", JSON.stringify(message));
    else this.#held.push(message);
  }

  /** A new page is there. */
  open(): void {
    const held = this.#held;
    this.#held = [];
    for (const message of held) this.toLayer(message);
  }

  setTitleBar(bar: { shown: boolean; edge: number }): void {
    this.#evaluate(callOf("setTitleBar", bar));
  }

  /** Without being asked the browser leaves a page faster. */
  askBeforeLeaving(ask: boolean): void {
    this.#evaluate(callOf("askBeforeLeaving", ask));
  }

  async #answerWithFiles(
    id: number,
    text: string,
    placed: readonly PlacedFile[],
    rest: Outcome,
  ): Promise<void> {
    const { session, files, context } = this.#options;
    const document = context();
    try {
      await files.lend(
        placed.map(({ answer }) => answer.file),
        async (paths) => {
          const { result } = await session.send<{ result: { objectId: string } }>(
            "Runtime.evaluate",
            { expression: callOf("fileInput"), uniqueContextId: document },
          );
          const { objectId } = result;
          await session.send("DOM.setFileInputFiles", { objectId, files: paths });
          const forms = placed.map(({ answer: { type, address } }): FileForm => ({
            type,
            address,
          }));
          const answered = await session.send<{ exceptionDetails?: unknown }>(
            "Runtime.callFunctionOn",
            {
              objectId,
              functionDeclaration:
                "function (json, forms) { return shellLine.answerWithFiles(json, this, forms) }",
              arguments: [{ value: text }, { value: forms }],
              awaitPromise: true,
            },
          );
          session.tell("Runtime.releaseObject", { objectId });
          if (answered.exceptionDetails) throw new Error("The page did not read the file.");
        },
      );
    } catch {
      // The disk is full, say. As texts they get there too, only slower.
      if (context() === document) this.answer(id, withTexts(rest, placed));
    }
  }

  #add(
    receiver: "bridge" | "layer",
    text: string,
    parcels: () => readonly Parcel[] = () => parcelsOf(text),
  ): void {
    const isLong = text.length > longestMessage;
    this.#call(
      isLong
        ? callOf("fetched", receiver, this.#options.addParcels(parcels()))
        : callOf(receiver, text),
    );
  }

  #call(call: string): void {
    if (this.#batch.push(call) > 1) return;
    queueMicrotask(() => {
      this.#evaluate(this.#batch.join(";"));
      this.#batch = [];
    });
  }

  #evaluate(expression: string): void {
    const uniqueContextId = this.#options.context();
    if (uniqueContextId) {
      this.#options.session.tell("Runtime.evaluate", { expression, uniqueContextId });
    }
  }
}

interface PlacedFile {
  /** The field of the value that the file is; none where it is the value itself. */
  place: string | null;
  answer: FileAnswer;
}

/** Separates the files from the rest, which goes over as text. */
function takeFiles(outcome: Outcome): { value: Outcome; files: PlacedFile[] } {
  const { value } = outcome as { value?: unknown };
  if (value instanceof FileAnswer) return { value: {}, files: [{ place: null, answer: value }] };
  if (typeof value !== "object" || value === null || Array.isArray(value)) {
    return { value: outcome, files: [] };
  }
  const files = Object.entries(value).flatMap(([place, answer]) =>
    answer instanceof FileAnswer ? [{ place, answer }] : [],
  );
  if (files.length === 0) return { value: outcome, files };
  const rest = { ...value, ...Object.fromEntries(files.map(({ place }) => [place, null])) };
  return { value: { value: rest }, files };
}

/** Puts the files back where they were, written out. */
function withTexts(rest: Outcome, placed: readonly PlacedFile[]): Outcome {
  const texts = placed.map(({ place, answer: { file, type } }) => {
    const data = Buffer.from(file.buffer, file.byteOffset, file.length).toString("base64");
    return [place, `data:${type};base64,${data}`] as const;
  });
  const [[place, whole] = []] = texts;
  const { value } = rest as { value?: object };
  return { value: place === null ? whole : { ...value, ...Object.fromEntries(texts) } };
}

function callOf<Name extends keyof ShellLine>(name: Name, ...args: Parameters<ShellLine[Name]>) {
  return `shellLine.${name}(${args.map((arg) => JSON.stringify(arg)).join()})`;
}
