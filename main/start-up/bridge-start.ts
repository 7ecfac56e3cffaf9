import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import type { CloudBrowserHost } from "../browser/agents/cloud-browser-host.ts";
import type { AccountToken } from "../cloud/account-token.ts";
import type { ForwardWorkspaceRequest } from "../cloud/forward-request.ts";
import type { OpenWindows } from "../open-windows.ts";
import type { openAccounts } from "./accounts.ts";
import type { ComputerRoom } from "./computer.ts";
import type { EndsOfWork } from "./ends-of-work.ts";
import type { openWorkbench } from "./workbench.ts";

export interface BridgeStart {
  shell: Pick<DesktopShell, "application" | "dialogs" | "system">;
  home: string;
  /** The workspace service; nothing without one. */
  service: Pick<CloudServiceAddresses, "origin" | "blobHostSuffix"> | undefined;
  accounts: Awaited<ReturnType<typeof openAccounts>>;
  uploadIdentity: (uid: string) => AccountToken;
  windows: OpenWindows;
  forward: ForwardWorkspaceRequest;
  work: Pick<ReturnType<typeof openWorkbench>, "workbench" | "createDeviceRuntime" | "agents">;
  computer: Pick<ComputerRoom, "isWaiting" | "forBridge">;
  /** For agents elsewhere that work in the browser of this computer. */
  pages: CloudBrowserHost;
  /** Windows can hold pages of the web, and the user wants agents to work there. */
  offersPages: () => boolean;
  /** The user lets agents use other applications. */
  offersComputer: () => boolean;
  ends: EndsOfWork;
  onProblem: (error: unknown) => void;
}
