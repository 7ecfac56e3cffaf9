import type { ProtocolEvent } from "../browser/connection.ts";

interface Frame {
  id: string;
  parentId?: string;
  url: string;
  urlFragment?: string;
  unreachableUrl?: string;
}

interface Context {
  id: number;
  uniqueId: string;
  name: string;
  auxData: { frameId: string; isDefault: boolean };
}

/** What the browser says about a page's main frame and its script worlds. */
export class FrameRecord {
  readonly mainFrame: string;
  address = "";
  readonly #contexts = new Map<number, Context>();

  constructor(mainFrame: string) {
    this.mainFrame = mainFrame;
  }

  isMainFrame(contextId: unknown): boolean {
    return this.#contexts.get(Number(contextId))?.auxData.frameId === this.mainFrame;
  }

  /** The main frame's world with the name; its own has none. */
  mainContext(name = ""): string | undefined {
    return [...this.#contexts.values()].findLast(
      (context) => context.name === name && context.auxData.frameId === this.mainFrame,
    )?.uniqueId;
  }

  read({ method, params }: ProtocolEvent): void {
    switch (method) {
      case "Runtime.executionContextCreated": {
        const context = params.context as Context;
        this.#contexts.set(context.id, context);
        break;
      }
      case "Runtime.executionContextDestroyed":
        this.#contexts.delete(Number(params.executionContextId));
        break;
      case "Runtime.executionContextsCleared":
      case "Inspector.targetCrashed":
        this.#contexts.clear();
        break;
      case "Page.frameNavigated": {
        const { id, url, urlFragment = "", unreachableUrl } = params.frame as Frame;
        if (id === this.mainFrame) this.address = unreachableUrl ?? url + urlFragment;
        break;
      }
      case "Page.navigatedWithinDocument":
        if (params.frameId === this.mainFrame) this.address = String(params.url);
        break;
    }
  }
}
