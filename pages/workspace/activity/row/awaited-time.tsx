import { useSecond } from "../../conversation/items/use-second.ts";
import { durationParts } from "../../conversation/turn/turn-time.ts";
import { useTranslation } from "../../store/language.tsx";

/** Most tools answer within it. */
const usualMs = 15_000;

/** Says of a call that takes unusually long that its answer is still awaited, and for how long. */
export function AwaitedTime({ startedAt }: { startedAt: string }) {
  const { t } = useTranslation();
  const now = useSecond(true);
  if (now - Date.parse(startedAt) < usualMs) return null;
  return `${t("status.running")} · ${durationParts(startedAt, undefined, now)}`;
}
