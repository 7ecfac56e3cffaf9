/** For a name within a sentence that may be written the other way: neither changes the order of what stands beside it. */
export const isolated = (text: string): string => `\u2068${text}\u2069`;

export const isRightToLeft = (element: Element): boolean =>
  getComputedStyle(element).direction === "rtl";
