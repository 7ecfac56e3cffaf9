import { cannotClean, type Cleaning, needsReview } from "./cleaning.ts";
import { isOffice, isOldOffice, withoutOfficeDetails } from "./office/office-details.ts";
import { withoutPdfDetails } from "./pdf/pdf-details.ts";
import { withoutPictureDetails } from "./picture-details.ts";

/** A picture, document or film without what programs write beside it: who made it, where, and with what. */
export async function withoutFileDetails(bytes: Buffer, cleaning: Cleaning): Promise<Buffer> {
  const isDocument = isOffice(bytes);
  const isPdf = bytes.subarray(0, 1024).includes("%PDF-");
  if (!isDocument && !isPdf && !isOldOffice(bytes)) return withoutPictureDetails(bytes);
  try {
    if (isDocument) return await withoutOfficeDetails(bytes, cleaning);
    if (isPdf) return await withoutPdfDetails(bytes, cleaning);
  } catch (error) {
    const isSecret = error instanceof Error && error.message === needsReview;
    throw isSecret ? error : new Error(cannotClean, { cause: error });
  }
  throw new Error(cannotClean);
}
