import { createPublicKey, verify } from "node:crypto";
import type { Account } from "../accounts/account.ts";
import type { Line } from "../transport/line.ts";
import { readStrictly } from "../transport/read-strictly.ts";
import { WrongRequest } from "../transport/refusal.ts";
import * as z from "zod/mini";
import { Bridge } from "./bridge.ts";
import { deviceMessage, registration, type Registration } from "./device-messages.ts";

const greeting = z.strictObject({ type: z.literal("session.authenticate"), ticket: z.string() });

/** A device may come without a folder only if it has something else to offer. */
const ownOffers = [
  "google-subscription-acp",
  "browser-use",
  "computer-use",
  "device-host-v1",
  "local-native-turn-v1",
] as const;

/** Serves a device's socket: ticket, challenge, signed registration, and then whatever it says. */
export function serveBridge(line: Line, admit: (ticket: string) => Account | undefined): void {
  let account: Account | undefined;
  let bridge: Bridge | undefined;
  line.onMessage((given) => {
    if (!account) {
      account = admit(readStrictly(greeting, given).ticket);
      if (account) account.bridges.challenge(line);
      else line.close(4003, "ticket");
    } else if (!bridge) {
      const description = readStrictly(registration, given);
      checkRegistration(account, line, description);
      bridge = new Bridge(line, account.time, description);
      bridge.register(description);
      account.bridges.add(bridge);
    } else {
      const message = readStrictly(deviceMessage, given);
      if (message.type === "bridge.register") {
        checkRegistration(account, line, message);
        bridge.register(message);
      } else account.bridges.hear(bridge, message);
    }
  });
  line.onClose(() => bridge && account?.bridges.remove(bridge));
}

function checkRegistration(account: Account, line: Line, description: Registration): void {
  const { deviceId, workspaceId, syncPolicy, mounts, capabilities, signature } = description;
  const first = mounts[0] ?? { workspaceId: `ws_device_${deviceId}`, syncPolicy: "sparse" };
  if (first.workspaceId !== workspaceId || first.syncPolicy !== syncPolicy) {
    throw new WrongRequest("a device registers with its first folder, or else with its channel");
  }
  if (mounts.length === 0 && !ownOffers.some((name) => capabilities.includes(name))) {
    throw new WrongRequest("a device without folders and offers has nothing to connect for");
  }
  account.bridges.expectMounts(deviceId, [first, ...mounts]);
  const nonce = account.bridges.takeNonce(line);
  const signed = JSON.stringify([2, account.uid, deviceId, workspaceId, syncPolicy, nonce]);
  const key = Buffer.from(account.workspaces.publicKeys.get(deviceId) ?? "", "base64");
  const publicKey = createPublicKey({ key, format: "der", type: "spki" });
  if (!nonce || !verify(null, Buffer.from(signed), publicKey, Buffer.from(signature, "base64"))) {
    throw new WrongRequest("the signature is wrong");
  }
}
