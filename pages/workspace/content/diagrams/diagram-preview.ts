import type { DiagramPreview } from "./diagram-cache.ts";

const positive = (text: string | undefined) => (Number(text) > 0 ? Number(text) : undefined);

/** How large a drawing wants to be. */
export function svgIntrinsicSize(svg: string): { width: number; height: number } {
  const tag = /<svg\b[^>]*>/i.exec(svg)?.[0] ?? "";
  const box = /\sviewBox=["']\s*([^"']*?)\s*["']/i.exec(tag)?.[1]?.split(/[\s,]+/) ?? [];
  const [width, height] = [positive(box[2]), positive(box[3])];
  if (box.length === 4 && width && height) return { width, height };
  const attribute = (name: string) =>
    positive(new RegExp(String.raw`\s${name}=["'](\d+(?:\.\d+)?)(?:px)?["']`, "i").exec(tag)?.[1]);
  return { width: attribute("width") ?? 800, height: attribute("height") ?? 600 };
}

/** Labels stand on their lines without a frame, and corners are round as everywhere. */
const look =
  "<style>.edgeLabel>rect{stroke:none}.edgeLabel{font-size:12px}" +
  ".node>rect,.actor{rx:6px}.cluster>rect{rx:10px}</style>";

/** A drawing as a picture: nothing in it can run, load or be pressed. */
export function svgPreview(svg: string): DiagramPreview {
  const size = svgIntrinsicSize(svg);
  const width = Math.max(80, Math.round(size.width));
  const height = Math.max(40, Math.round(size.height));
  const sized = svg.replace(/<svg\b[^>]*>/i, (tag) => {
    const unsized = tag.replace(/\s(?:width|height)=(?:"[^"]*"|'[^']*')/gi, "");
    return `${unsized.replace(/max-(?:width|height):[^;"]*;?/gi, "").slice(0, -1)} width="${width}" height="${height}">${look}`;
  });
  const words = [...svg.matchAll(/>([^<>]*[^<>\s][^<>]*)</g)].map(([, text]) => text?.trim());
  return {
    svg: sized,
    dataUrl: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(sized)}`,
    width,
    height,
    words: words.join(", "),
  };
}
