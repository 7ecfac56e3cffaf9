import type { Translate } from "@zundra/localization/strings";
import type { RuntimePreparation } from "../../store/snapshot.ts";

const megabytes = (bytes: number) => Math.ceil(Math.max(0, bytes) / 1024 / 1024);

export interface ProgressView {
  text: string;
  /** In percent, where it is known. */
  percent?: number;
  /** The figures behind it. */
  details?: string;
}

interface Preparation {
  progress: RuntimePreparation | undefined;
  isDownloaded: boolean;
  /** What the download takes, in bytes. */
  size?: number | undefined;
}

/** How far an agent's program has come. */
export function preparationView(
  { progress, isDownloaded, size = 0 }: Preparation,
  t: Translate,
): ProgressView {
  if (progress?.phase !== "downloading") {
    return isDownloaded
      ? { text: t("accountConnect.verifying"), percent: 100 }
      : { text: t("accountConnect.checking") };
  }
  const percent = Math.round(Math.max(0, Math.min(progress.percent ?? 0, 100)));
  if (percent === 100) return { text: t("accountConnect.verifying"), percent };
  const total = progress.totalBytes ?? size;
  const downloaded = megabytes(progress.downloadedBytes ?? (total * percent) / 100);
  return {
    text: t("accountConnect.downloading", { percent }),
    percent,
    details: t("runtime.downloading", { percent, downloaded, total: megabytes(total) }),
  };
}
