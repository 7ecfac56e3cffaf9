import {
  type PrivatePlaces,
  publicShareText,
  stripPrivateSharePaths,
} from "@zundra/protocol/sharing";

/** What a thread can be told. */
export interface CleaningRules {
  places: PrivatePlaces;
  placesInCode: PrivatePlaces;
  /** Covers secrets; without it a file that holds one isn't shared. */
  redact: boolean;
}

/** How what goes out is cleaned. */
export interface Cleaning extends Pick<CleaningRules, "redact"> {
  clean: (text: string) => string;
  /** Leaves what a program or page needs to work. */
  cleanCode: (text: string) => string;
}

export function cleaningBy({ places, placesInCode, redact }: CleaningRules): Cleaning {
  const cleaned = redact ? publicShareText : stripPrivateSharePaths;
  return {
    redact,
    clean: (text) => cleaned(text, places),
    cleanCode: (text) => cleaned(text, placesInCode),
  };
}

export const needsReview = "Review sensitive artifact content before sharing.";

export const cannotClean =
  "A selected file holds hidden details about who made it, and they can't be removed. Save it again as a PDF without password and signature, or in a current Office format.";
