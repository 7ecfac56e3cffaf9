import { imageToPng, loadImage, writePng } from "../images/image-clipboard.ts";
import { diagramCacheGet } from "./diagram-cache.ts";
import { currentColours } from "./diagram-colours.ts";

const padding = 28;
const longestSide = 4096;

/** A drawn diagram on the ground of the page, twice as fine as it is shown. */
async function diagramPng(source: string): Promise<Blob> {
  const colours = currentColours();
  const preview = diagramCacheGet(source, colours);
  if (!preview) throw new Error("Diagram is still rendering");
  const { width, height, dataUrl } = preview;
  const scale = Math.min(2, longestSide / (Math.max(width, height) + 2 * padding));
  const ground = colours.ground;
  return imageToPng(await loadImage(dataUrl), { width, height, padding, scale, ground });
}

export const copyDiagramImage = async (source: string): Promise<void> =>
  writePng(await diagramPng(source));

/** "Flow chart: v2" becomes "Flow-chart-v2.png". */
export function diagramFileName(name: string): string {
  const base =
    name.replace(/[^\p{L}\p{N}_.-]+/gu, "-").replace(/^-+|-+$/g, "") || "mermaid-diagram";
  return /\.png$/i.test(base) ? base : `${base}.png`;
}

export async function downloadDiagramPng(source: string, name = ""): Promise<void> {
  const address = URL.createObjectURL(await diagramPng(source));
  const link = document.createElement("a");
  link.href = address;
  link.download = diagramFileName(name);
  link.click();
  setTimeout(() => URL.revokeObjectURL(address), 1000);
}
