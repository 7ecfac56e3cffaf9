import { expect, test } from "vitest";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { createForwarder } from "./forward-request.ts";
import { CloudPeers } from "./peer-mail.ts";

const all = serviceForTests();
const turn = { chatId: "chat", turnId: "turn" };
const { signal } = new AbortController();

test("an agent here writes to the account's chats in the cloud, as long as that is signed in", async () => {
  let isSignedIn = true;
  const token = async () => {
    if (!isSignedIn) throw new Error("Workspace identity changed.");
    return "ada";
  };
  const peers = new CloudPeers(token, createForwarder(all.service.url));
  all.ada.peerTool = (name, input) => ({ name, ...input });
  const answer = await peers.call(turn, "read_peer_chat", { chatId: "other" }, signal);
  expect(answer).toEqual({ name: "read_peer_chat", chatId: "other" });
  expect(await peers.takeMail(turn)).toBe("");

  all.service.strike({
    name: "refuses",
    at: "POST /v1/sessions/:chat/peer-tools",
    value: "409 peer_busy",
  });
  const refused = peers.call(turn, "read_peer_chat", {}, signal);
  await expect(refused).rejects.toThrow("Peer coordination request failed: peer_busy");
  isSignedIn = false;
  await expect(peers.takeMail(turn)).rejects.toThrow("Workspace identity changed.");
});
