import type { Vignette } from "@zundra/protocol/records/vignette";
import { isRecord, textOf } from "@zundra/protocol/values";
import armillaryDark from "../../../assets/vignettes/01-armillary-dark.svg";
import armillaryLight from "../../../assets/vignettes/01-armillary-light.svg";
import ginkgoDark from "../../../assets/vignettes/02-ginkgo-dark.svg";
import ginkgoLight from "../../../assets/vignettes/02-ginkgo-light.svg";
import beaconDark from "../../../assets/vignettes/03-beacon-dark.svg";
import beaconLight from "../../../assets/vignettes/03-beacon-light.svg";
import telescopeDark from "../../../assets/vignettes/04-telescope-dark.svg";
import telescopeLight from "../../../assets/vignettes/04-telescope-light.svg";

/** The picture above a new chat, on one day. */
export type DailyPicture = Pick<
  Vignette,
  "date" | "title" | "caption" | "glowTone" | "lightSrc" | "darkSrc"
> & {
  /** In pixels, so that wide and high pictures weigh the same. */
  opticalHeight: number;
};

const drawing = (
  title: string,
  caption: string,
  glowTone: string,
  width: number,
  lightSrc: string,
  darkSrc: string,
) => ({ title, caption, glowTone, opticalHeight: opticalHeight(width, 448), lightSrc, darkSrc });

/** What the program brings itself. They follow each other from day to day. */
const drawings = [
  drawing(
    "Celestial Sphere",
    "Orbital brass rings balanced around a crystal prism.",
    "cobalt",
    434,
    armillaryLight,
    armillaryDark,
  ),
  drawing(
    "Field Bearings",
    "An open pocket compass paired with pressed ginkgo leaves.",
    "amber",
    518,
    ginkgoLight,
    ginkgoDark,
  ),
  drawing(
    "Coastal Beacon",
    "A New England lighthouse guiding a folded paper boat.",
    "cerulean",
    964,
    beaconLight,
    beaconDark,
  ),
  drawing(
    "Evening Optics",
    "A brass refracting telescope beside a folded star chart.",
    "lavender",
    490,
    telescopeLight,
    telescopeDark,
  ),
] as const;

function opticalHeight(width: number, height: number): number {
  const ratio = Math.min(Math.max(width / height, 0.65), 2.6);
  return Math.min(Math.max(Math.round(112 / ratio ** 0.38), 84), 114);
}

/** The program's own picture of a day: "YYYY-MM-DD". */
export function vignetteForDate(date: string): DailyPicture {
  const days = Math.floor(Date.parse(`${date}T00:00:00Z`) / 86_400_000) || 0;
  const place = (((days + 3) % drawings.length) + drawings.length) % drawings.length;
  return { date, ...(drawings[place] ?? drawings[0]) };
}

const sizeOf = (length: unknown, usual: number) =>
  typeof length === "number" && length > 0 ? length : usual;

/** A picture from elsewhere; nothing for what is none. */
export function pictureOf(value: unknown): DailyPicture | undefined {
  if (!isRecord(value)) return undefined;
  const { date, caption, glowTone, lightSrc, darkSrc, width, height } = value;
  const isPicture = [date, caption, glowTone, lightSrc, darkSrc].every(
    (text) => typeof text === "string",
  );
  if (!isPicture) return undefined;
  return {
    date: textOf(date),
    title: textOf(value.title) || "Daily illustration",
    caption: textOf(caption),
    glowTone: textOf(glowTone),
    opticalHeight: opticalHeight(sizeOf(width, 500), sizeOf(height, 448)),
    lightSrc: textOf(lightSrc),
    darkSrc: textOf(darkSrc),
  };
}
