import type { SearchOptions } from "@zundra/protocol/records/search";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();
let computer: CloudComputer;
beforeEach(async () => {
  const { ada } = all;
  computer = new CloudComputer(all.service);
  const garden = ada.projects.add({ name: "Garden" });
  const add = (title: string, more = {}) => ada.chats.add({ title, ...more }).id;
  const ids = [
    add("Tulips", { scope: "folder", projectId: garden.id, cwd: garden.cwd }),
    add("Roses"),
    add("Old tulips", { archived: true }),
    add("Never opened"),
  ];
  ada.chats.send(ids[1]!, { text: "Not like tulips" });
  ada.chats.say(
    ids[1]!,
    "See the [plan](sandbox:/x/Plan%20B.pdf) and the [plan](file:///plan%20b.PDF)",
  );
  const store = await computer.open();
  for (const id of ids.slice(0, 3)) await store.chats.selectChat(id);
  computer.setOnline(false);
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

test.each<[string, SearchOptions, string[]]>([
  ["TULIPS", {}, ["chat Tulips: Garden", "message Roses: Not like tulips"]],
  ["tulips", { includeArchived: true, kind: "chat" }, ["chat Tulips: Garden", "chat Old tulips: "]],
  ['"not like" tulips', {}, ["message Roses: Not like tulips"]],
  ["plan b", {}, ["attachment Plan B.pdf: Roses"]],
  ["garden", { kind: "project" }, ["project Garden: "]],
  ["opened", { agent: "codex" }, []],
  ["", { kind: "attachment" }, ["attachment Plan B.pdf: Roses"]],
])("%j with %j finds %j without the network", async (text, options, expected) => {
  const reply = await computer.pages[0]!.api.search!.query!(text, options);
  const found = reply.results.map(({ kind, title, snippet }) => `${kind} ${title}: ${snippet}`);
  expect(found).toEqual(expected);
});
