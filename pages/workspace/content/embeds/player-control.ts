/** Speaks to a YouTube player in the words of its own script. */
export interface PlayerControl {
  /** Has the player tell what it does; `address` is what it shows. */
  connect: (address: string) => void;
  seek: (seconds: number) => void;
  pause: () => void;
  dispose: () => void;
}

const readyEvents = new Set<unknown>(["onReady", "initialDelivery", "infoDelivery"]);

function eventOf(data: unknown): unknown {
  if (typeof data !== "string") return undefined;
  try {
    const message: unknown = JSON.parse(data);
    return message && typeof message === "object" && "event" in message ? message.event : undefined;
  } catch {
    return undefined;
  }
}

export function controlEmbedPlayer(frame: HTMLIFrameElement, onReady: () => void): PlayerControl {
  let origin = "";
  let isReady = false;
  let wanted: number | undefined;

  const post = (message: object) => {
    if (origin) frame.contentWindow?.postMessage(JSON.stringify(message), origin);
  };
  const command = (func: string, ...args: unknown[]) => post({ event: "command", func, args });
  const listen = () => post({ event: "listening", id: frame.name });
  const flush = () => {
    if (!isReady || wanted === undefined) return;
    command("seekTo", wanted, true);
    command("playVideo");
    wanted = undefined;
  };
  const hear = ({ source, origin: from, data }: MessageEvent) => {
    const isPlayer = source === frame.contentWindow && from === origin;
    if (!isPlayer || !readyEvents.has(eventOf(data))) return;
    isReady = true;
    onReady();
    flush();
  };
  addEventListener("message", hear);
  return {
    connect: (address) => {
      const now = new URL(address).origin;
      if (now !== origin) isReady = false;
      origin = now;
      listen();
    },
    seek: (seconds) => {
      wanted = seconds;
      listen();
      flush();
    },
    pause: () => {
      wanted = undefined;
      command("pauseVideo");
    },
    dispose: () => removeEventListener("message", hear),
  };
}
