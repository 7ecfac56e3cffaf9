import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceController } from "../../workspace/store/workspace-controller.ts";

const all = serviceForTests();
let computer: CloudComputer;
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  computer = new CloudComputer(all.service);
});
afterEach(() => {
  computer.close();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const told = (check: () => void) =>
  vi.waitFor(async () => {
    await all.clock.pass(250);
    check();
  }, 5000);
const names = (store: WorkspaceController) =>
  store.getSnapshot().projects.map(({ name, state }) => (state ? `${name} ${state}` : name));

test("a project of the cloud is made, renamed and removed on one device, and so on the other", async () => {
  const store = await computer.open();
  const other = new CloudComputer(all.service);
  const elsewhere = await other.open();
  const project = await store.api!.projects!.createCloud!("Garden");
  await told(() => expect([names(store), names(elsewhere)]).toEqual([["Garden"], ["Garden"]]));

  store.projects.useProject(project.id);
  store.composer.setDraft("What grows here?");
  await store.sending.send();
  const { id } = store.getSnapshot().chat!;
  expect(all.ada.chats.get(id).summary).toMatchObject({ projectId: project.id, scope: "folder" });

  await elsewhere.projects.renameProject(project.id, "Park");
  await told(() => expect(names(store)).toEqual(["Park"]));
  const withoutReview = store.projects.deleteProject({ id: project.id, chatIds: [] });
  await expect(withoutReview).rejects.toThrow("project-delete-changed");
  expect(names(store)).toEqual(["Park"]);
  all.ada.chats.end(id);
  await store.projects.deleteProject({ id: project.id, chatIds: [id] });
  await told(() => expect([names(store), names(elsewhere)]).toEqual([[], []]));
  expect(elsewhere.getSnapshot().chats.filter((one) => one.id === id)).toEqual([]);
  other.close();
});

test("repositories come from GitHub once the user has let the account see them", async () => {
  const store = await computer.open();
  const { github } = all.ada.projects;
  const opened: string[] = [];
  const repository = { url: "https://github.com/ada/garden", name: "ada/garden", private: true };
  computer.main.answer({
    "app:external": (address) => {
      opened.push(new URL(address).pathname);
      if (!github.connected) github.connected = true;
      else github.repositories.push(repository);
    },
  });
  all.service.strike({
    name: "altered",
    at: "POST /v1/workspace/github/authorize",
    value: (answer) => answer.replace("github.com", "github.com.example"),
    times: 1,
  });
  const misled = store.api!.projects!.connectGitHub!();
  await expect(misled).rejects.toThrow("Invalid GitHub address");
  expect(opened).toEqual([]);
  const connecting = store.api!.projects!.connectGitHub!();
  let found: unknown;
  void connecting.then((repositories) => (found = repositories));
  await vi.waitFor(() => expect(found).toEqual([repository]), 5000);
  expect(opened).toEqual(["/login/oauth/authorize", "/apps/zundra/installations/new"]);
  await store.api!.projects!.addRemote!(repository.url);
  await told(() => expect(names(store)).toEqual(["garden"]));
});

test("a chat's files become a project, and what needs a device that is away waits for it", async () => {
  const store = await computer.open();
  store.composer.setDraft("Where is the harbour?");
  await store.sending.send();
  const { id } = store.getSnapshot().chat!;
  all.ada.chats.end(id);
  await store.projects.saveChatAsProject(id, "Harbour");
  expect(store.getSnapshot()).toMatchObject({ module: "code", projects: [{ name: "Harbour" }] });
  await told(() => expect(store.getSnapshot().chat).toMatchObject({ scope: "folder" }));

  const place = { cwd: "/home/mill/garden", kind: "desktop", storageMode: "local" } as const;
  const garden = all.ada.projects.add({ name: "Garden", ...place });
  await told(() => expect(names(store)).toContain("Garden"));
  store.projects.useProject(garden.id);
  store.agents.setWorkflowMode("goal");
  expect(store.getSnapshot()).toMatchObject({
    workflowMode: null,
    notice: { message: "shell.offlineActionUnavailable" },
  });
});
