import { useState } from "react";

/**
 * Whether the program that is being prepared has been downloaded: the phase after the download is
 * called like the one before it.
 */
export function useDownloaded(phase: string | undefined): boolean {
  const [isDownloaded, setDownloaded] = useState(false);
  const next = phase === "downloading" || (isDownloaded && phase === "preparing");
  if (next !== isDownloaded) setDownloaded(next);
  return next;
}
