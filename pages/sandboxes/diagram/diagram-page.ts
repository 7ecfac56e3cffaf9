import type { Mermaid } from "mermaid";
import { readDiagramRequest } from "../diagram-messages.ts";
import type { DiagramRequest, DiagramResult } from "../diagram-messages.ts";
import { withRoomyAxis } from "./axis-labels.ts";
import { diagramConfig } from "./diagram-config.ts";

/**
 * Draws diagrams for the page that holds this one. Their text is somebody's conversation: neither it
 * nor what is wrong with it is ever logged.
 */

declare const mermaid: Mermaid;

let latest: DiagramRequest | undefined;
let isDrawing = false;

const reply = (result: DiagramResult) => parent.postMessage(result, "*");

/** Draws one diagram at a time, and always the newest that is wanted. */
async function draw(): Promise<void> {
  if (isDrawing) return;
  isDrawing = true;
  while (latest) {
    const { id, source, colours } = latest;
    latest = undefined;
    const type = "zundra:diagram-result";
    try {
      mermaid.initialize(diagramConfig(colours));
      const drawn = await mermaid.render("diagram", source);
      const svg = drawn.diagramType === "gantt" ? withRoomyAxis(drawn.svg) : drawn.svg;
      if (!latest) reply({ type, id, status: "ready", svg });
    } catch {
      if (!latest) reply({ type, id, status: "error" });
    }
  }
  isDrawing = false;
}

addEventListener("message", ({ source, data }) => {
  const request = source === parent ? readDiagramRequest(data) : undefined;
  if (!request) return;
  latest = request;
  void draw();
});
