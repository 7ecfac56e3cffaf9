import { useEffect, useMemo, useRef } from "react";
import { useTranslation } from "../../store/language.tsx";
import type { CanvasBodyProps } from "../canvas-body-props.ts";

const prefix = "data:application/pdf;base64,";

function documentOf(dataUrl: string): Blob | undefined {
  if (!dataUrl.startsWith(prefix)) return undefined;
  try {
    const text = atob(dataUrl.slice(prefix.length));
    const bytes = Uint8Array.from(text, (character) => character.charCodeAt(0));
    return new Blob([bytes], { type: "application/pdf" });
  } catch {
    return undefined;
  }
}

/** A PDF in the browser's own viewer. */
export function PdfFrame({ item: { dataUrl, title } }: CanvasBodyProps) {
  const { t } = useTranslation();
  const frame = useRef<HTMLIFrameElement>(null);
  const file = useMemo(() => (dataUrl ? documentOf(dataUrl) : undefined), [dataUrl]);
  useEffect(() => {
    if (!file || !frame.current) return undefined;
    const address = URL.createObjectURL(file);
    frame.current.src = `${address}#view=FitH&navpanes=0`;
    return () => URL.revokeObjectURL(address);
  }, [file]);
  if (!dataUrl) {
    return (
      <output className="canvas-empty-state">
        <span className="spinner" />
        {t("canvas.loading")}
      </output>
    );
  }
  if (!file) {
    return <output className="canvas-empty-state is-error">{t("canvas.renderError")}</output>;
  }
  return (
    // oxlint-disable-next-line react/iframe-missing-sandbox -- in one, the browser shows no PDF
    <iframe
      ref={frame}
      className="canvas-pdf-frame"
      title={title}
      // It can have scripts, which may not take the keys that are meant for the message.
      allow="focus-without-user-activation 'none'"
    />
  );
}
