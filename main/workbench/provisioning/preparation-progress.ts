export interface DownloadProgress {
  /** A whole number from 0 to 100. */
  percent?: number | undefined;
  downloadedBytes?: number | undefined;
  totalBytes?: number | undefined;
}

/** What the pages show while an agent is being prepared. */
export interface RuntimePreparationProgress extends DownloadProgress {
  agent: "codex" | "claude" | "zundra";
  phase: "downloading" | "preparing" | "ready" | "failed" | "cancelled";
}

/** How a preparation tells that it is getting on. */
export type PreparationReport = (
  phase: "downloading" | "preparing",
  progress?: DownloadProgress,
) => void;
