/** How what goes out is cleaned. */
export interface Cleaning {
  clean: (text: string) => string;
  /** Leaves what a program or page needs to work. */
  cleanCode: (text: string) => string;
  /** Covers secrets; without it a file that holds one isn't shared. */
  redact: boolean;
}

export const needsReview = "Review sensitive artifact content before sharing.";

export const cannotClean =
  "A selected file holds hidden details about who made it, and they can't be removed. Save it again as a PDF without password and signature, or in a current Office format.";
