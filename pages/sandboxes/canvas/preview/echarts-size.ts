type Init = (element: HTMLElement, theme?: unknown, options?: object) => Chart;

interface Chart {
  resize: () => void;
  isDisposed: () => boolean;
  dispose: () => void;
}

interface Library {
  init: Init;
  __zundraInitPatched?: boolean;
}

/** Has charts drawn as vectors, unless a page wants it otherwise, and as wide as their place. */
export function followChartSizes(): void {
  const { echarts } = window as typeof window & { echarts?: Library };
  if (!echarts?.init || echarts.__zundraInitPatched) return;
  echarts.__zundraInitPatched = true;
  const init = echarts.init.bind(echarts);
  echarts.init = (element, theme, options) => {
    const chart = init(element, theme, { renderer: "svg", ...options });
    let frame = 0;
    const observer = new ResizeObserver(() => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        if (!chart.isDisposed()) chart.resize();
      });
    });
    observer.observe(element);
    const dispose = chart.dispose.bind(chart);
    chart.dispose = () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
      dispose();
    };
    return chart;
  };
}
