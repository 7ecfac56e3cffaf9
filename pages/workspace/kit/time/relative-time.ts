import { documentLanguage } from "../../store/page/language-preference.ts";
import { formatUnitShort } from "../../store/page/unit-text.ts";

const minute = 60;
const hour = 60 * minute;
const day = 24 * hour;

const presentWords = new Map<string, string>();

function presentWord(): string {
  const language = documentLanguage();
  const known = presentWords.get(language);
  if (known) return known;
  const word = new Intl.RelativeTimeFormat(language, { numeric: "auto" }).format(0, "second");
  presentWords.set(language, word);
  return word;
}

/** How long ago something was, as short as it can be told: "now", "5m", "3d". */
export function formatRelativeTime(time: string | null | undefined, now = Date.now()): string {
  const age = Math.floor((now - Date.parse(time ?? "")) / 1000);
  if (Number.isNaN(age)) return "";
  const days = Math.floor(age / day);
  if (age < minute) return presentWord();
  if (age < hour) return formatUnitShort(Math.floor(age / minute), "minute");
  if (age < day) return formatUnitShort(Math.floor(age / hour), "hour");
  if (days < 7) return formatUnitShort(days, "day");
  if (days < 30) return formatUnitShort(Math.floor(days / 7), "week");
  if (days < 365) return formatUnitShort(Math.floor(days / 30), "month");
  return formatUnitShort(Math.floor(days / 365), "year");
}
