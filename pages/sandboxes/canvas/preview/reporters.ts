import { tell, whenRead } from "./page-around.ts";

interface ChartLibrary {
  register: (plugin: unknown) => void;
}

interface DrawnChart {
  canvas: HTMLCanvasElement;
  config: { type?: unknown };
}

/** What the libraries and frameworks of a page put into its window. */
type PageWindow = typeof window & {
  Chart?: ChartLibrary;
  tailwind?: { config?: { darkMode?: unknown } };
};

const page = window as PageWindow;

/** Older chart pages let the reader choose the kind of chart and tell nobody. */
export function reportChartState(): void {
  page.Chart?.register({
    id: "zundra-legacy-chart-state",
    afterUpdate({ canvas, config }: DrawnChart) {
      const isOld = canvas.id === "chart-canvas" && !document.getElementById("zundra-chart-spec");
      const { type } = config;
      if (isOld && typeof type === "string") tell({ type: "zundra:chart-state", chartType: type });
    },
  });
}

export function reportErrors(): void {
  addEventListener("error", () => {
    document.documentElement.dataset.zundraFailed = "true";
    tell({ type: "zundra:html-error" });
  });
}

const unseen = "script, style, link, template";

/** How high the page is that its body holds. */
function measure(): number {
  const { body } = document;
  if (!body) return 0;
  const box = Math.ceil(body.getBoundingClientRect().height);
  const padding = Number.parseFloat(getComputedStyle(body).paddingBottom) || 0;
  const ends = [...body.children]
    .filter((child) => !child.matches(unseen))
    .map((child) => child.getBoundingClientRect())
    .filter(({ height }) => height > 0)
    .map(({ bottom }) => Math.ceil(bottom + scrollY + padding));
  const height = Math.max(box, ...ends);
  return body.scrollHeight > innerHeight + 1 ? Math.max(height, body.scrollHeight) : height;
}

export function reportSize(): void {
  let told = 0;
  let isAsked = false;
  const report = () => {
    const height = measure();
    if (height > 0 && height !== told) tell({ type: "zundra:html-size", height });
    told = height;
  };
  const ask = () => {
    if (isAsked) return;
    isAsked = true;
    requestAnimationFrame(() => {
      isAsked = false;
      report();
    });
  };
  whenRead(() => {
    followTheme();
    const { body } = document;
    if (body) {
      new ResizeObserver(ask).observe(body);
      new MutationObserver(ask).observe(body, {
        subtree: true,
        childList: true,
        attributeFilter: ["style", "class", "hidden"],
      });
    }
    report();
    for (const delay of [120, 360, 800]) setTimeout(report, delay);
    void document.fonts.ready.then(ask);
  });
  addEventListener("load", () => {
    report();
    setTimeout(report, 150);
  });
}

/** Utility classes for dark pages hold in ours, unless the page wants something else. */
function followTheme(): void {
  const { tailwind } = page;
  if (tailwind && !tailwind.config?.darkMode) {
    tailwind.config = { ...tailwind.config, darkMode: "class" };
  }
}
