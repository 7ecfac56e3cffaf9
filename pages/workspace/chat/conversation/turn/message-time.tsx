import { formatTurnTime } from "../../../kit/time/turn-time.ts";
import { useTranslation } from "../../../store/language.tsx";

interface MessageTimeProps {
  value: string | undefined;
  kind: "sent" | "replied" | "ended";
}

/** When something was said. */
export function MessageTime({ value, kind }: MessageTimeProps) {
  const { t } = useTranslation();
  const time = formatTurnTime(value);
  if (!time) return null;
  const label = t(`turn.${kind}At`, { time: time.full });
  return (
    <time
      className={`message-time message-time-${kind}`}
      dateTime={time.dateTime}
      data-tooltip={label}
    >
      <span aria-hidden="true">{time.short}</span>
      <span className="visually-hidden">{label}</span>
    </time>
  );
}
