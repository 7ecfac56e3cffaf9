import type { PreviewView } from "@zundra/protocol/records/previews";

type Texts<Name extends string> = Readonly<Record<Name, string>>;

export const statusTexts: Texts<PreviewView["status"]> = {
  stopped: "artifact.project.stopped",
  starting: "artifact.project.starting",
  running: "artifact.project.running",
  stopping: "artifact.project.stopping",
  failed: "artifact.project.failed",
};

export const modeTexts: Texts<PreviewView["mode"]> = {
  static: "artifact.project.mode.static",
  vite: "artifact.project.mode.vite",
  build: "artifact.project.mode.build",
};

/** What starting it means. */
export const hintTexts: Texts<PreviewView["mode"]> = {
  static: "artifact.project.hint.static",
  vite: "artifact.project.hint.vite",
  build: "artifact.project.hint.build",
};

export const errorTexts: Texts<NonNullable<PreviewView["error"]>> = {
  start: "artifact.project.error.start",
  stop: "artifact.project.error.stop",
  exit: "artifact.project.error.exit",
};
