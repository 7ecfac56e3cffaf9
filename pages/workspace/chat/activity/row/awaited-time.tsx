import type { ReactNode } from "react";
import { durationParts } from "../../../kit/time/turn-time.ts";
import { useSecond } from "../../../kit/time/use-second.ts";
import { useTranslation } from "../../../store/language.tsx";

/** Most tools answer within it. */
const usualMs = 15_000;

/** Says of a call that takes unusually long that its answer is still awaited, and for how long; before, `children`. */
export function AwaitedTime({ startedAt, children }: { startedAt: string; children: ReactNode }) {
  const { t } = useTranslation();
  const now = useSecond(true);
  if (now - Date.parse(startedAt) < usualMs) return children;
  return `${t("status.running")} · ${durationParts(startedAt, undefined, now)}`;
}
