import { useEffect, useState } from "react";
import { CanvasFrame } from "../../workspace/canvas/views/canvas-frame.tsx";
import type { CanvasFrameProps } from "../../workspace/canvas/views/canvas-frame-props.ts";

const nothing: CanvasFrameProps = {
  kind: "html",
  source: "",
  viewport: "desktop",
  zoom: 100,
  reloadKey: 0,
};

/** A preview that the test chooses, with "frame" events; what it reports stands below it. */
export function DrivenFrame() {
  const [props, setProps] = useState<CanvasFrameProps>();
  const [news, setNews] = useState<string[]>([]);
  useEffect(() => {
    const take = (event: Event) => {
      setNews([]);
      setProps({ ...nothing, ...(event as CustomEvent<Partial<CanvasFrameProps>>).detail });
    };
    addEventListener("frame", take);
    return () => removeEventListener("frame", take);
  }, []);
  if (!props) return null;
  const note = (text: string) => setNews((before) => [...before, text]);
  return (
    <>
      <div style={{ height: 600 }}>
        <CanvasFrame {...props} onNavigate={note} onChartTypeChange={note} />
      </div>
      <output>{news.join("\n")}</output>
    </>
  );
}
