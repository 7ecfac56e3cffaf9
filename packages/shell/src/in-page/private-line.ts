/**
 * The line between the two worlds of a page: the page's own, where the bridge publishes its object,
 * and the isolated one, which alone can speak with the main process.
 *
 * Both hold the same text node, which is in no document. Page code never gets hold of it: it is
 * handed over before any of it runs, and its functions are taken from it at that moment, so that no
 * prototype that a page changes later can see a call.
 */
export interface PrivateLine {
  send(name: string, text: string): void;
  listen(name: string, listener: (text: string) => void): void;
  listenOnce(name: string, listener: () => void): void;
}

const handover = "shell:line";

function useNode(node: Text): PrivateLine {
  const { get, set } = Object.getOwnPropertyDescriptor(CharacterData.prototype, "data") as {
    get: () => string;
    set: (text: string) => void;
  };
  const read = get.bind(node);
  const write = set.bind(node);
  const dispatch = node.dispatchEvent.bind(node);
  const listen = node.addEventListener.bind(node);
  const PageEvent = Event;
  return {
    send(name, text) {
      write(text);
      dispatch(new PageEvent(name));
    },
    listen: (name, listener) => listen(name, () => listener(read())),
    listenOnce: (name, listener) => listen(name, listener, { once: true }),
  };
}

/** In the isolated world, whose scripts run first. */
export function awaitLine(onLine: (line: PrivateLine) => void): void {
  document.addEventListener(
    handover,
    (event) => onLine(useNode((event as MouseEvent).relatedTarget as unknown as Text)),
    { once: true },
  );
}

/** In the page's own world. */
export function openLine(): PrivateLine {
  const node = new Text();
  document.dispatchEvent(new MouseEvent(handover, { relatedTarget: node }));
  return useNode(node);
}
