import { firstText, isRecord } from "../values.ts";

/** What speaks for or against a picture. */
export type ImageAssessment = {
  /** "low-relevance", "not-reviewed", … */
  reasons: readonly string[];
  explanation: string;
};

/** A picture of the web that was saved. */
export type FoundImage = {
  title: string;
  imageUrl: string;
  /** The page on which it stands. */
  sourceUrl: string;
  /** Pixels. */
  width: number | undefined;
  height: number | undefined;
  path: string | undefined;
  sha256: string | undefined;
  mimeType: string | undefined;
  assessment: ImageAssessment | undefined;
};

const pixels = (value: unknown) => (Number(value) > 0 ? Number(value) : undefined);
const isWebPage = (address: unknown) =>
  typeof address === "string" && /^https?:\/\//i.test(address.trim());

function assessmentOf(given: unknown): ImageAssessment | undefined {
  if (!isRecord(given)) return undefined;
  const reasons: unknown[] = Array.isArray(given.reasons) ? given.reasons : [];
  return {
    reasons: reasons.filter((reason) => typeof reason === "string"),
    explanation: firstText([given.explanation]),
  };
}

/** A picture that was found, also where others have told of it. */
export function foundImageOf(image: Record<string, unknown>): FoundImage {
  const page = [image.sourceUrl, image.pageUrl].filter(isWebPage);
  return {
    title: firstText([image.title]),
    imageUrl: firstText([image.imageUrl]),
    sourceUrl: firstText(page),
    width: pixels(image.width),
    height: pixels(image.height),
    path: firstText([image.path]) || undefined,
    sha256: firstText([image.sha256]) || undefined,
    mimeType: firstText([image.mimeType]) || undefined,
    assessment: assessmentOf(image.assessment),
  };
}
