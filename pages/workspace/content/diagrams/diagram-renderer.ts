import { readDiagramResult } from "../../../sandboxes/diagram-messages.ts";
import type { DiagramColours, DiagramRequest } from "../../../sandboxes/diagram-messages.ts";
import { diagramCacheSet } from "./diagram-cache.ts";
import { svgPreview } from "./diagram-preview.ts";

interface Job {
  source: string;
  colours: DiagramColours;
  settle: (isDrawn: boolean) => void;
  isWanted: boolean;
}

/** A sandboxed page weighs much, so few of them draw all diagrams, one after the other. */
const mostFrames = 2;
/** In milliseconds. */
const longestDrawing = 15_000;
const idleLifetime = 30_000;

const jobs: Job[] = [];
let frames: readonly DrawingFrame[] = [];

/** A page that may run scripts and nothing else: it has no origin, no network and no way to us. */
class DrawingFrame {
  readonly #frame = document.createElement("iframe");
  readonly #isLoaded: Promise<void>;
  #idle: ReturnType<typeof setTimeout> | undefined;
  isBusy = false;

  constructor() {
    const frame = this.#frame;
    this.#isLoaded = new Promise((resolve) => {
      frame.addEventListener("load", () => resolve(), { once: true });
    });
    frame.setAttribute("sandbox", "allow-scripts");
    frame.src = "assets/diagram.html";
    frame.inert = true;
    frame.className = "diagram-renderer";
    document.body.append(frame);
  }

  async run(job: Job): Promise<void> {
    clearTimeout(this.#idle);
    this.isBusy = true;
    await this.#isLoaded;
    const svg = await this.#draw(job);
    if (svg) diagramCacheSet(job.source, job.colours, svgPreview(svg));
    job.settle(Boolean(svg));
    this.isBusy = false;
    // One that doesn't answer is stuck.
    if (svg === undefined) this.end();
    else this.#idle = setTimeout(() => this.end(), idleLifetime);
  }

  /** The drawing; "" for a source that has a mistake, nothing when no answer came. */
  #draw({ source, colours }: Job): Promise<string | undefined> {
    const id = crypto.randomUUID();
    const request: DiagramRequest = { type: "zundra:diagram-render", id, source, colours };
    return new Promise((resolve) => {
      const end = (svg: string | undefined) => {
        clearTimeout(timer);
        removeEventListener("message", hear);
        resolve(svg);
      };
      const timer = setTimeout(() => end(undefined), longestDrawing);
      const hear = (event: MessageEvent) => {
        if (event.source !== this.#frame.contentWindow) return;
        const result = readDiagramResult(event.data);
        if (result?.id === id) end(result.status === "ready" ? result.svg : "");
      };
      addEventListener("message", hear);
      this.#frame.contentWindow?.postMessage(request, "*");
    });
  }

  end(): void {
    this.#frame.remove();
    frames = frames.filter((frame) => frame !== this);
  }
}

function start(): void {
  const job = jobs.find(({ isWanted }) => isWanted);
  if (!job) {
    jobs.length = 0;
    return;
  }
  const free = frames.find(({ isBusy }) => !isBusy);
  if (!free && frames.length >= mostFrames) return;
  const frame = free ?? new DrawingFrame();
  if (!free) frames = [...frames, frame];
  jobs.splice(jobs.indexOf(job), 1);
  void frame.run(job).finally(start);
  start();
}

/**
 * Draws a diagram into the cache; `settle` tells whether it could be drawn. The function that it
 * gives takes the wish back.
 */
export function drawDiagram(
  source: string,
  colours: DiagramColours,
  settle: (isDrawn: boolean) => void,
): () => void {
  const job: Job = { source, colours, settle, isWanted: true };
  jobs.push(job);
  start();
  return () => {
    job.isWanted = false;
    job.settle = () => {};
  };
}
