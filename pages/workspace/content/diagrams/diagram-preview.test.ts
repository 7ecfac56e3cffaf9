import { expect, test } from "vitest";
import { diagramFileName } from "./diagram-export.ts";
import { svgPreview } from "./diagram-preview.ts";

test.each([
  ['<svg width="100%" viewBox="-8 -8 120.4 60">', "120x60"],
  ['<svg width="300px" height="200">', "300x200"],
  ['<svg viewBox="0 0 NaN 3">', "800x600"],
])("a picture of %s is %s", (tag, size) => {
  const { svg, width, height } = svgPreview(`${tag}<text>One</text></svg>`);
  expect(`${width}x${height}`).toBe(size);
  expect(svg.match(/<svg[^>]*>/)?.[0].match(/ (?:width|height)=/g)).toHaveLength(2);
});

test.each([
  ["Flow chart: v2", "Flow-chart-v2.png"],
  ["../Ablauf Ä.PNG", "..-Ablauf-Ä.PNG"],
  ["???", "mermaid-diagram.png"],
])("%s is saved as %s", (name, file) => {
  expect(diagramFileName(name)).toBe(file);
});
