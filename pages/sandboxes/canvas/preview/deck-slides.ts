export const slideSize = { width: 1280, height: 720 };

const classOf = (element: Element) => element.getAttribute("class") ?? "";
const isSized = (element: Element) => classOf(element).includes("w-[1280px]");

function isSlideLarge(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return Math.abs(width - slideSize.width) <= 2 && Math.abs(height - slideSize.height) <= 2;
}

const isSlide = (section: Element) =>
  section.hasAttribute("data-slide") ||
  /\bslide\b/i.test(classOf(section)) ||
  (isSized(section) && classOf(section).includes("h-[720px]")) ||
  isSlideLarge(section);

/** The slides of a page; none when it is no presentation. */
export function findSlides({ body, documentElement }: Document): HTMLElement[] {
  const isDeck = [body, documentElement].some((root) => root.hasAttribute("data-zundra-deck"));
  const all = [...body.querySelectorAll<HTMLElement>("section")];
  const direct = all.filter((section) => section.parentElement === body);
  const marked = all.filter(
    (section) =>
      section.classList.contains("slide") || section.hasAttribute("data-slide") || isSized(section),
  );
  const candidates = direct.length > 0 ? direct : marked.length > 0 || !isDeck ? marked : all;
  if (isDeck) return candidates;

  // A single section is most likely the whole of an ordinary page.
  const [only, another] = candidates;
  const isNamed = only && (/\bslide\b/.test(classOf(only)) || isSized(only));
  if (only && !another && !isNamed && !isSlideLarge(only)) return [];
  return candidates.filter(isSlide);
}

const wordsOf = (element: Element | null) =>
  (element?.textContent ?? "").replace(/\s+/g, " ").trim();

/** What a slide is called; `number` counts from 1. */
export const slideTitle = (slide: HTMLElement, number: number): string =>
  slide.dataset.title?.trim() ||
  wordsOf(slide.querySelector("h1, h2, h3, [data-slide-title]")) ||
  `Slide ${number}`;
