import headless from "@xterm/headless";
import { type Clock, steadyClock } from "@zundra/system/clock";

export const consoleSize = { cols: 110, rows: 36 };
const repeatMs = 5000;

interface Step {
  name: string;
  key: string;
}

const enter = "\r";
const dataUse = ["Terms of Service & Data Use", "help improve", "collect and use my Interactions"];
/** The box begins ticked, and must not stay so. */
const declining: readonly [shown: RegExp, step: Step][] = [
  [/> \[x\] Yes/, { name: "privacy-off", key: enter }],
  [/> \[ \] Yes/, { name: "privacy-next", key: "\u001b[B" }],
  [/>\s*\[?Done/, { name: "privacy-done", key: enter }],
  [/>\s*Previous/, { name: "privacy-button", key: "\u001b[C" }],
];
const forTheUserAlone = /sign in|log in|authenticate|agree|permission|allow access|trust this/i;
const welcome = /Welcome to Antigravity CLI|rendering mode/i;

/**
 * Looks at the engine's interface in the user's place, as far as nothing is decided there: it declines what is optional
 * and goes past greetings.
 */
export class ServiceConsole {
  readonly #screen = new headless.Terminal({
    ...consoleSize,
    scrollback: 200,
    allowProposedApi: true,
  });
  readonly #write: (keys: string) => void;
  readonly #clock: Pick<Clock, "now">;
  #last: { name: string; at: number } | undefined;

  constructor(write: (keys: string) => void, clock: Pick<Clock, "now"> = steadyClock) {
    this.#write = write;
    this.#clock = clock;
    // Programs ask terminals what they are.
    this.#screen.onData(write);
  }

  /** Settles when the screen shows it. */
  feed(output: Uint8Array): Promise<void> {
    return new Promise((resolve) => this.#screen.write(output, resolve));
  }

  visible(): string {
    const { active } = this.#screen.buffer;
    const rows = Array.from({ length: consoleSize.rows }, (_, row) =>
      active.getLine(active.baseY + row)?.translateToString(true),
    );
    return rows.join("\n");
  }

  /** Presses a key, if the screen waits for one that may be pressed. */
  advanceSetup(): void {
    const step = nextStep(this.visible());
    const now = this.#clock.now();
    if (!step || (step.name === this.#last?.name && now - this.#last.at <= repeatMs)) return;
    this.#last = { name: step.name, at: now };
    this.#write(step.key);
  }

  dispose(): void {
    this.#screen.dispose();
  }
}

function nextStep(shown: string): Step | undefined {
  if (dataUse.every((words) => shown.includes(words))) {
    return declining.find(([form]) => form.test(shown))?.[1];
  }
  if (forTheUserAlone.test(shown)) return undefined;
  return welcome.test(shown) ? { name: "presentation-default", key: enter } : undefined;
}
