import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { WorkspaceApp } from "../workspace/frame/start/workspace-app.tsx";
import { useWorkspace, useWorkspaceValue } from "../workspace/store/workspace-context.tsx";
import { createWorkspaceController } from "../workspace/store/workspace-controller.ts";
import { WorkspaceRoot } from "../workspace/store/workspace-root.tsx";

const listOf = (count: number, name: string) =>
  Array.from({ length: count }, (_, at) => ({ id: `${name} ${at}`, title: `${name} ${at}` }));

const chats = listOf(300, "Chat");
const items = listOf(500, "Item");

/** As much of a chat as the readers need. */
const initial: object = { chats, selected: "Chat 7", chat: chats[7] };
const store = createWorkspaceController(undefined, { initial });

function ChatRow({ id, title }: { id: string; title: string }) {
  const isSelected = useWorkspaceValue(({ selected }) => selected === id);
  return (
    <li>
      <button aria-pressed={isSelected}>{title}</button>
    </li>
  );
}

function Item({ title }: { title: string }) {
  const { store, snapshot } = useWorkspace();
  const chatId = useWorkspaceValue(({ chat }) => chat?.id);
  return (
    <p data-chat={chatId}>
      {title} {snapshot.settings.appVersion}
      <button onClick={() => store.setNotice(title)}>Copy</button>
    </p>
  );
}

function Sidebar() {
  const rows = useWorkspace().snapshot.chats;
  return rows.map(({ id, title }) => <ChatRow key={id} id={id} title={title} />);
}

function Search() {
  return <output id="search">{useWorkspace().snapshot.search}</output>;
}

/** Nothing in it is memoised: whoever draws it again for no reason draws everything. */
function Shell() {
  return (
    <>
      <Sidebar />
      {items.map(({ id, title }) => (
        <Item key={id} title={title} />
      ))}
      <Search />
    </>
  );
}

const loadShell = async () => Shell;
const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <WorkspaceRoot store={store}>
      <WorkspaceApp loadShell={loadShell} />
    </WorkspaceRoot>,
  );
}

/** Milliseconds from a change of one field until the page shows it. */
function commitTime(commits: number): number {
  const start = performance.now();
  for (let count = 1; count <= commits; count += 1) {
    flushSync(() => store.ui.setUi({ search: `Word ${count}` }));
  }
  const time = (performance.now() - start) / commits;
  if (document.getElementById("search")?.textContent !== `Word ${commits}`) {
    throw new Error("The page doesn't show the last change.");
  }
  return time;
}

Object.assign(globalThis, { commitTime });
