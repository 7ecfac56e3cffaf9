import type { buildHtmlDocument } from "../../../sandboxes/canvas/preview-document.ts";

type Builder = (request: Parameters<typeof buildHtmlDocument>[0]) => string;

const heldTexts = /<script type="text\/plain" id="(\w+)">([^]*?)<\/script>/g;

let builder: Promise<Builder> | undefined;

/** The page that shows previews in frames has the libraries that agents' pages use. */
async function loadBuilder(): Promise<Builder> {
  const [{ buildHtmlDocument }, page] = await Promise.all([
    import("../../../sandboxes/canvas/preview-document.ts"),
    fetch("assets/canvas.html").then((response) => response.text()),
  ]);
  const texts = new Map(Array.from(page.matchAll(heldTexts), ([, id, text]) => [id, text]));
  return (request) => buildHtmlDocument(request, (id) => texts.get(id) ?? "");
}

/** An agent's page with all that it needs to stand alone. */
export async function madeDocument(request: Parameters<Builder>[0]): Promise<string> {
  builder ??= loadBuilder();
  return (await builder)(request);
}
