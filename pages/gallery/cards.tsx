import { createRoot } from "react-dom/client";
import { ToolRow } from "../workspace/chat/activity/tool-row.tsx";
import { DisclosureContext } from "../workspace/content/disclosure.ts";
import { MenuHost } from "../workspace/kit/menus/menu-host.tsx";
import { TooltipLayer } from "../workspace/kit/tooltips/tooltip-layer.tsx";
import { WorkspaceProvider } from "../workspace/store/workspace-context.tsx";
import { DrivenFrame } from "./cards/driven-frame.tsx";
import { searches } from "./cards/searches.ts";
import { Showcases } from "./cards/showcases.tsx";
import { store } from "./cards/store.ts";
import { toolCalls } from "./cards/tool-calls.ts";
import { toolResults } from "./cards/tool-results.ts";
import "../workspace/kit/base.css";
import "../workspace/kit/controls.css";
import "./transcript.css";

/** The address says how it looks: `?theme=dark&dir=rtl`; `&open` opens all rows. */
const choices = new URLSearchParams(location.search);
document.documentElement.dataset.theme = choices.get("theme") ?? "light";
document.documentElement.dir = choices.get("dir") ?? "ltr";

const calls = { ...toolCalls, ...searches, ...toolResults };

const scope = { key: "gallery:cards", expand: () => {} };

function openAll() {
  for (const item of Object.values(calls).flat()) {
    sessionStorage.setItem(`zundra:disclosure:${scope.key}:activity:${item.id}`, "open");
  }
}
if (choices.has("open")) openAll();

const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <WorkspaceProvider store={store}>
      <MenuHost>
        <main className="conversation">
          <DisclosureContext value={scope}>
            {Object.entries(calls).map(([name, items]) => (
              <section key={name} id={name} aria-label={name} className="steps-disclosure">
                {items.map((item) => (
                  <ToolRow key={item.id} item={item} chatId="gallery" cwd="/home/ada" />
                ))}
              </section>
            ))}
            <Showcases />
            <section id="frame" aria-label="frame">
              <DrivenFrame />
            </section>
          </DisclosureContext>
        </main>
      </MenuHost>
      <TooltipLayer />
    </WorkspaceProvider>,
  );
}
