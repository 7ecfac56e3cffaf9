import { NewestRequest } from "./newest-request.ts";
import type { AccountDevice, WorkspaceApi } from "./workspace-api.ts";
import type { WorkspaceState } from "./workspace-state.ts";

interface DevicesOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
}

/** The computers, phones and browsers of the account. */
export class Devices {
  readonly #options: DevicesOptions;
  readonly #reads = new NewestRequest();

  constructor(options: DevicesOptions) {
    this.#options = options;
  }

  /** `force`: as they are now. Rejects when they can't be read. */
  readonly refreshDevices = async (force = false): Promise<void> => {
    const { api, state } = this.#options;
    const isSameAccount = state.noteAccount();
    const isNewest = this.#reads.begin();
    const devices = await api?.devices?.list?.(force);
    if (devices && isNewest() && isSameAccount()) state.commit({ devices });
  };

  readonly told = (devices: readonly AccountDevice[]): void => {
    this.#reads.overtake();
    this.#options.state.commit({ devices });
  };

  forgetAccount(): void {
    this.#reads.overtake();
  }
}
