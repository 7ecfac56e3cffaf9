import type { PageFrames } from "./page-frames.ts";

interface Options {
  frames: PageFrames;
  found: (found: { active: number; matches: number }) => void;
}

/** Searches a page with all its frames. */
export class PageFind {
  readonly #options: Options;
  #text = "";
  /** How many matches each frame has, in the page's order. */
  #counts: { frameId: string; matches: number }[] = [];
  #active = 0;
  /** A newer search makes the answers to older ones worthless. */
  #search = 0;

  constructor(options: Options) {
    this.#options = options;
  }

  async find(text: string, { backward = false, again = false } = {}): Promise<void> {
    const { frames, found } = this.#options;
    const search = ++this.#search;
    if (!again || text !== this.#text) {
      this.#text = text;
      const answers = await Promise.all(
        frames.ids.map(async (frameId) => {
          const { matches, nearest } = await frames
            .ask("search", [text], frameId)
            .catch(() => ({ matches: 0, nearest: 0 }));
          return { frameId, matches, nearest };
        }),
      );
      if (search !== this.#search) return;
      this.#counts = answers;
      this.#active = answers.find(({ matches }) => matches > 0)?.nearest ?? 0;
    } else this.#active += backward ? -1 : 1;
    const matches = this.#counts.reduce((sum, frame) => sum + frame.matches, 0);
    if (matches > 0) this.#active = (this.#active + matches) % matches;
    let before = 0;
    for (const frame of this.#counts) {
      frames.ask("showMatch", [this.#active - before], frame.frameId).catch(() => {});
      before += frame.matches;
    }
    found({ active: matches > 0 ? this.#active + 1 : 0, matches });
  }

  end(): void {
    this.#search += 1;
    this.#text = "";
    const { frames } = this.#options;
    for (const frameId of frames.ids) frames.ask("endFind", [], frameId).catch(() => {});
  }
}
