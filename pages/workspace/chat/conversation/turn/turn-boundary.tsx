import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { ReactNode } from "react";
import { RenderBoundary } from "../../../kit/render-boundary.tsx";
import { useTranslation } from "../../../store/language.tsx";

/** A turn that can't be drawn costs only its own place. */
export function TurnBoundary({ turn, children }: { turn: TurnRecord; children: ReactNode }) {
  const { t } = useTranslation();
  return (
    <RenderBoundary
      resetKey={turn}
      fallback={
        <article className="turn turn-not-shown" data-turn={turn.id}>
          {t("local.turn.notShown")}
        </article>
      }
    >
      {children}
    </RenderBoundary>
  );
}
