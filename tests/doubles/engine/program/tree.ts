import type { EngineSettings } from "./home.ts";
import type { Journal } from "./journal.ts";
import type { Setting } from "./setting.ts";
import type { Tool } from "./tools.ts";
import type { Wire } from "./wire.ts";

/** What the root and its helpers share. */
export interface Tree {
  setting: Setting;
  home: string;
  /** The first is the working folder. */
  roots: string[];
  settings: EngineSettings;
  instruction: string;
  tools: ReadonlyMap<string, OfferedTool>;
  wire: Wire;
  journal: Journal;
  /** Results of some tools come later than their ends, and stand only in the engine's own records. */
  isLate: boolean;
  /** Fires when the user stops the turn. */
  signal: AbortSignal;
  /** Fires when the process ends. */
  ending: AbortSignal;
}

export interface OfferedTool extends Tool {
  /** Of a tool server's tool: who offers it, and under which name. */
  server?: { name: string; tool: string };
}
