import { createServer } from "node:http";
import { testSettings } from "@zundra/protocol/settings";
import { type Clock, systemClock } from "@zundra/system/clock";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { Account, type AccountWorld } from "./accounts/account.ts";
import { Tickets } from "./accounts/tickets.ts";
import { serveBridge } from "./bridge/bridge-socket.ts";
import { serveSessionStream } from "./chats/session-stream.ts";
import { createBlobServer } from "./files/blob-server.ts";
import { BlobStore } from "./files/blob-store.ts";
import { makeCertificate } from "../certificate.ts";
import { Grants } from "./internal/grants.ts";
import { type PageAction, pageActions } from "./page-actions.ts";
import { routes } from "./routes.ts";
import { type Heard, httpDoor } from "./transport/http-door.ts";
import { Luck, type Misfortune } from "./transport/luck.ts";
import { ServiceTime } from "./transport/service-time.ts";
import { SocketDoor } from "./transport/socket-door.ts";

export interface WorkspaceServiceOptions {
  /** Gives whom an account's token belongs to, or fails. */
  verifyIdToken: (token: string) => Promise<{ uid: string }>;
  clock?: Clock;
  /** What the host names of stored files end with. */
  blobHostSuffix?: string;
  /** The model's double: devices ask it through the service, and need no key. */
  gemini?: { url: string; key: string };
  /** Takes what comes unseen, and keeps no pieces of long files: for measurements, where its own work would count. */
  isTrusting?: boolean;
}

export interface WorkspaceService {
  /** For `ZUNDRA_CLOUD_URL`. */
  url: string;
  /** As JSON for `ZUNDRA_TEST_BLOBS`. */
  blobs: { port: number; certificate: string };
  /** What the service keeps for a user; made where there is none yet. */
  account: (uid: string) => Account;
  /** What becomes of the next times that a page does this, one after the other. */
  next: (action: PageAction, ...fates: ("refused" | "lost")[]) => void;
  /** Answers to this are made, but wait until the returned function is called. */
  hold: (action: PageAction) => () => void;
  /** Lets something go wrong from now on. */
  strike: (...misfortunes: Misfortune[]) => void;
  /** Ends all bad luck that hasn't struck yet, and sets the clock right. */
  recover: () => void;
  time: ServiceTime;
  /** Everything that came in so far and was in order, or what came to one place. */
  heard: (place?: string) => Heard[];
  /** Whatever broke the rules until now. Who takes them has seen them: `close` doesn't fail for them any more. */
  takeFaults: () => string[];
  /** Nobody can reach the service until it is `back`. It forgets nothing. */
  leave: () => Promise<void>;
  back: () => Promise<void>;
  /** Fails if anybody has broken the rules. */
  close: () => Promise<void>;
}

/** What was sent by now is read, so that a mistake in a test's last moment shows too. */
async function heardOut(): Promise<void> {
  for (let round = 0; round < 20; round += 1) await new Promise(setImmediate);
}

/** Starts the workspace service on this computer, with a store of its own. */
export async function startWorkspaceService({
  verifyIdToken,
  clock = systemClock,
  blobHostSuffix: hostSuffix = testSettings.cloud.blobHostSuffix,
  gemini,
  isTrusting = false,
}: WorkspaceServiceOptions): Promise<WorkspaceService> {
  const time = new ServiceTime(clock);
  const luck = new Luck(routes.map(({ line }) => line));
  const faults: string[] = [];
  const heard: Heard[] = [];
  const record = (one: Heard) => void heard.push(one);
  const complain = (text: string) => void faults.push(text);
  const blobs = new BlobStore(hostSuffix, time);
  const { key, certificate } = makeCertificate(`*${hostSuffix}`);
  const blobServer = createBlobServer({
    blobs,
    key,
    certificate,
    luck,
    time,
    complain,
    isTrusting,
  });
  const accounts = new Map<string, Account>();
  const tickets = new Tickets(time, complain);
  let port = 0;
  const serviceUrl = () => `http://127.0.0.1:${port}`;
  const grants = new Grants(serviceUrl);
  const world: AccountWorld = {
    time,
    luck,
    blobs,
    tickets,
    grants,
    gemini,
    isTrusting,
    complain,
    owners: new Map(),
    shares: new Map(),
    feeds: new Map(),
    handles: new Set(),
  };
  const account = (uid: string): Account => {
    const found = accounts.get(uid) ?? new Account(uid, world);
    accounts.set(uid, found);
    return found;
  };
  const identify = async (token: string) => account((await verifyIdToken(token)).uid);
  const findGrant = (token: string) => grants.find(token);
  const hearing = { luck, time, record, complain };
  const server = createServer(
    httpDoor({ ...hearing, routes, identify, findGrant, anybody: account(""), isTrusting }),
  );
  const admit = (ticket: string) => tickets.take(ticket);
  const sockets = new SocketDoor(
    {
      "/v1/workspace/stream": (line) => serveSessionStream(line, admit),
      "/v1/workspace/bridge": (line) => serveBridge(line, admit),
    },
    hearing,
  );
  server.on("upgrade", (request, socket, head) => sockets.open(request, socket, head));

  const leave = async () => {
    sockets.cut();
    await Promise.all([closeServer(server), closeServer(blobServer)]);
  };
  port = await listenOnLoopback(server);
  const blobPort = await listenOnLoopback(blobServer);
  return {
    url: serviceUrl(),
    blobs: { port: blobPort, certificate },
    account,
    next: (action, ...fates) => {
      const names = { refused: "away", lost: "answerLost" } as const;
      luck.strike(fates.map((fate) => ({ name: names[fate], at: pageActions[action] })));
    },
    hold: (action) => luck.hold(pageActions[action]),
    strike: (...misfortunes) => luck.strike(misfortunes),
    recover: () => {
      luck.turn();
      time.offsetMs = 0;
    },
    time,
    heard: (place) => heard.filter((one) => !place || one.place === place),
    takeFaults: () => faults.splice(0),
    leave,
    back: async () => {
      await listenOnLoopback(server, { port });
      await listenOnLoopback(blobServer, { port: blobPort });
    },
    close: async () => {
      await heardOut();
      await leave();
      time.stop();
      const misuse = faults.splice(0).join("\n");
      if (misuse) throw new Error(`The workspace service was misused:\n${misuse}`);
    },
  };
}
