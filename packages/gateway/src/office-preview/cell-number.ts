const dayMs = 86_400_000;
/** How many days before 1970 spreadsheets begin to count; `daysTo1904` later on old Macs. */
const firstDay = 25_569;
const daysTo1904 = 1_462;

/** A number as its spreadsheet would show it, near enough. What is no number stays as it is. */
export function formatCellNumber(
  text: string,
  formatId: number,
  formatCode = "",
  isFrom1904 = false,
): string {
  const number = text.trim() === "" ? Number.NaN : Number(text);
  if (!Number.isFinite(number)) return text;
  const code = withoutLiterals(formatCode).toLowerCase();
  const isWhole = Number.isInteger(number);

  if (formatId === 9 || formatId === 10 || code.includes("%")) {
    const digits = formatId === 9 ? 0 : code.includes(".00%") ? 2 : 1;
    return `${fixed(number * 100, digits).replace(/\.0+$/, "")}%`;
  }
  if (formatId >= 18 && formatId <= 21) return clock(number, formatId % 2 === 1);
  const { hasDay, hasTime, isDuration } = partsOf(formatId, formatCode);
  if (isDuration) return duration(number).replace(/\.\d+$/, "");
  if (hasTime && !hasDay) return clock(number, code.includes("s"));
  const day = number + (isFrom1904 ? daysTo1904 : 0);
  const date = isDate(number, formatId, code) ? dateText(day) : undefined;
  if (date) return hasTime ? `${date} ${clock(number, code.includes("s"))}` : date;

  const isCurrency = (formatId >= 5 && formatId <= 8) || formatId === 42 || formatId === 44;
  const symbol = /[$¥€£]/.exec(code)?.[0] ?? (isCurrency ? "$" : "");
  if (symbol) return symbol + grouped(number, code.includes(".00") || !isWhole ? 2 : 0);
  if (formatId === 3 || formatId === 4 || code.includes("#,##0")) {
    return grouped(number, formatId === 4 || code.includes(".0") || !isWhole ? 2 : 0);
  }
  const isRounded = Math.abs(number) >= 0.01 && /\.\d{5}/.test(text);
  return isRounded && !isWhole ? String(Number(fixed(number, 4))) : shortNumber(text);
}

/** Files hold numbers as computers reckon with them: 0.00068 as "6.8000000000000005E-4". Spreadsheets know 15 digits. */
export function shortNumber(text: string): string {
  const number = text.trim() === "" ? Number.NaN : Number(text);
  return Number.isFinite(number) && !Number.isInteger(number)
    ? String(Number(number.toPrecision(15)))
    : text;
}

/** The same with nothing rounded and no time left out. */
export function exactCellNumber(
  text: string,
  formatId: number,
  formatCode = "",
  isFrom1904 = false,
): string {
  const number = text.trim() === "" ? Number.NaN : Number(text);
  if (!Number.isFinite(number)) return text;
  const { hasDay, hasTime, isDuration } = partsOf(formatId, formatCode);
  if (isDuration || (hasTime && !hasDay && number < 1)) return duration(number);
  if (hasDay || hasTime) {
    return timeText(number + (isFrom1904 ? daysTo1904 : 0)) ?? text;
  }
  const shown = formatCellNumber(text, formatId, formatCode);
  const value = Number(shown.replace(/[^\d.-]/g, "")) / (shown.endsWith("%") ? 100 : 1);
  return value === number ? shown : shortNumber(text);
}

/** What of a point in time a format shows. */
function partsOf(formatId: number, formatCode: string) {
  const code = withoutLiterals(formatCode).toLowerCase().replace(/s\.0+/g, "s");
  const isNumber = /[#0?]/.test(code);
  return {
    hasDay:
      (formatId >= 14 && formatId <= 17) || formatId === 22 || (!isNumber && /[yd]/.test(code)),
    hasTime: (formatId >= 18 && formatId <= 22) || (!isNumber && /[hs]/.test(code)),
    isDuration: formatId === 46 || /\[(?:h+|m+|s+)\]/i.test(formatCode),
  };
}

const twoDigits = (number: number) => String(number).padStart(2, "0");

function duration(days: number): string {
  const milliseconds = Math.round(Math.abs(days) * dayMs);
  const seconds = Math.floor(milliseconds / 1000);
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  const rest = milliseconds % 1000;
  const fraction = rest > 0 ? `.${String(rest).padStart(3, "0")}` : "";
  return (days < 0 ? "-" : "") + parts.map(twoDigits).join(":") + fraction;
}

/** A day, with the time where it isn't midnight. */
function timeText(days: number): string | undefined {
  const time = new Date(Math.round((days - firstDay) * 86_400) * 1000);
  if (Number.isNaN(time.getTime())) return undefined;
  return time
    .toISOString()
    .replace("T", " ")
    .replace(/(?: 00:00:00)?\.000Z$/, "");
}

/** Texts and colours in a format are no part of its rules; a currency in brackets is one. */
function withoutLiterals(code: string): string {
  return code
    .replace(/"[^"]*"|\\./g, "")
    .replace(/\[\$([^\]-]*)[^\]]*\]/g, "$1")
    .replace(/\[[^\]]*\]/g, "");
}

function isDate(number: number, formatId: number, code: string): boolean {
  if (formatId >= 14 && formatId <= 22) return true;
  return /[ymd]/.test(code) && !/[#0]/.test(code) && number > 20_000 && number < 80_000;
}

function dateText(number: number): string | undefined {
  const time = new Date(Math.floor(number - firstDay) * dayMs);
  return Number.isNaN(time.getTime()) ? undefined : time.toISOString().replace(/T.*$/, "");
}

function clock(number: number, hasSeconds: boolean): string {
  const seconds = Math.round((number - Math.floor(number)) * 86_400) % 86_400;
  return new Date(seconds * 1000).toISOString().slice(11, hasSeconds ? 19 : 16);
}

/** Rounds the number as it is stored, and a tie away from zero. */
function fixed(number: number, digits: number): string {
  return new Intl.NumberFormat("en-US", {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
    useGrouping: false,
  }).format(number);
}

function grouped(number: number, digits: number): string {
  return new Intl.NumberFormat("en-US", {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  }).format(number);
}
