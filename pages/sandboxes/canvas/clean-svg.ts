const unwanted = "script, foreignObject, iframe, object, embed, audio, video";
/** What moves can also set an address or a script. */
const moving = "animate, animateMotion, animateTransform, set";

const isEvent = (name: string) => /^on/i.test(name);
const isAddress = (name: string) => /^(?:(?:xlink:)?href|src)$/i.test(name);

/** A drawing without anything that runs or leads outside. */
export function cleanSvg(source: string): Element {
  const text = /<svg[^]*<\/svg>/i.exec(source)?.[0] ?? source;
  const parsed = new DOMParser().parseFromString(text, "image/svg+xml");
  const root = parsed.documentElement;
  if (parsed.querySelector("parsererror") || root.localName !== "svg") {
    throw new Error("Invalid SVG");
  }
  for (const element of root.querySelectorAll(unwanted)) element.remove();
  for (const element of root.querySelectorAll(moving)) {
    const name = element.getAttribute("attributeName") ?? "";
    if (isEvent(name) || isAddress(name)) element.remove();
  }
  for (const element of [root, ...root.querySelectorAll("*")]) {
    for (const { name, value } of Array.from(element.attributes)) {
      const isOutside = isAddress(name) && !/^(?:#|data:image\/)/.test(value);
      if (isEvent(name) || isOutside) element.removeAttribute(name);
    }
  }
  const drawing = document.importNode(root, true);
  if (!drawing.hasAttribute("width") && !drawing.hasAttribute("style")) {
    drawing.setAttribute("style", "width: 100%; max-width: 760px");
  }
  return drawing;
}
