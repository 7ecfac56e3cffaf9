/** All that can go wrong, by what it happens to. The README tells what each one does. */
const kinds = {
  request: ["away", "lineCut", "refuses"],
  answer: ["slow", "answerLost", "nonsense"],
  frame: ["closes", "silent", "slow", "twice", "missing", "swapped"],
  lie: ["otherIdentity", "oldRevision", "badSignature", "altered"],
  state: ["full"],
} as const;

/** Beside the routes: where else requests go. */
const otherPlaces = [
  "GET blob",
  "PUT blob",
  "GET /v1/workspace/stream",
  "GET /v1/workspace/bridge",
];

type Kind = keyof typeof kinds;
export type Misfortune = {
  name: (typeof kinds)[Kind][number];
  /** A route as the service writes it ("PUT /v1/sessions/:chat"), or the type of a message; else anywhere. */
  at?: string;
  /** Milliseconds, a status, a code of closing, a text, or what is made of one. */
  value?: number | string | ((text: string) => string);
  /** How often; once where nothing is said. */
  times?: number;
};

/** What is still to go wrong. */
export class Luck {
  #coming: (Misfortune & { times: number })[] = [];
  readonly #held = new Map<string, Promise<void>>();
  readonly #places: ReadonlySet<string>;

  /** `routes` are all requests that there are. */
  constructor(routes: readonly string[]) {
    this.#places = new Set([...routes, ...otherPlaces]);
  }

  strike(misfortunes: readonly Misfortune[]): void {
    for (const one of misfortunes) this.#check(one);
    this.#coming.push(...misfortunes.map((one) => ({ times: 1, ...one })));
  }

  /** From now on everything goes well. */
  turn(): void {
    this.#coming = [];
  }

  /** Bad luck that can't strike would leave a test that proves nothing. */
  #check({ name, at }: Misfortune): void {
    if (at === undefined) return;
    const isMessage = /^(?:session|workspace|attention|bridge)\.[\w.-]+$/.test(at);
    const fitting: readonly Kind[] = isMessage ? ["frame", "lie"] : ["request", "answer", "lie"];
    const isPossible =
      fitting.some((kind) => (kinds[kind] as readonly string[]).includes(name)) ||
      (at === "session.subscribe" && name === "away");
    if (!isPossible || !(isMessage || this.#places.has(at))) {
      throw new Error(`"${name}" can't strike at "${at}".`);
    }
  }

  /** What goes wrong here and now, and is thereby used up. */
  draw(
    kind: Kind,
    place: string,
    canStrike: (one: Misfortune) => boolean = () => true,
  ): Misfortune | undefined {
    const wanted: readonly string[] = kinds[kind];
    // An answer's bad luck that was to come first isn't overtaken by the next request's.
    const waiting = kind === "request" ? [...wanted, ...kinds.answer] : wanted;
    const struck = this.#coming.find(
      ({ name, at = place }) => waiting.includes(name) && at === place,
    );
    if (!struck || !wanted.includes(struck.name) || !canStrike(struck)) return undefined;
    struck.times -= 1;
    this.#coming = this.#coming.filter(({ times }) => times > 0);
    return struck;
  }

  /** Answers from a place are made, but wait until the returned function is called. */
  hold(place: string): () => void {
    const waiting: (() => void)[] = [];
    this.#held.set(place, new Promise((resolve) => void waiting.push(resolve)));
    return () => {
      this.#held.delete(place);
      for (const release of waiting) release();
    };
  }

  async pass(place: string): Promise<void> {
    await this.#held.get(place);
  }

  /** What goes out, with a lie in it where one is due. It waits for a message that it can change. */
  tell(place: string, message: string, uid: string): string {
    let told = message;
    this.draw("lie", place, ({ name, value }) => {
      const lie = typeof value === "function" ? value : lies[name as keyof typeof lies];
      told = lie(message, uid);
      return told !== message;
    });
    return told;
  }
}

/** Whoever uses an address with this has believed a lie. */
export const falseSignature = "0".repeat(64);

const lies = {
  altered: (text: string) => text,
  otherIdentity: (text: string, uid: string) =>
    text
      .replaceAll(`"${uid}"`, '"somebody-else"')
      .replaceAll(`/${encodeURIComponent(uid)}/`, "/somebody-else/"),
  oldRevision: (text: string) =>
    text
      .replace(/"(seq|generation)":(\d+)/g, (_, name, value) => `"${name}":${+value - 1}`)
      .replace(/"(revision|leaseId)":"[^"]*"/g, '"$1":"yesterday"'),
  badSignature: (text: string) => text.replace(/(?<=X-Amz-Signature=)\w+/g, falseSignature),
};
