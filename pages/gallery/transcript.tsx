import { createRoot } from "react-dom/client";
import { MenuHost } from "../workspace/kit/menus/menu-host.tsx";
import { TooltipLayer } from "../workspace/kit/tooltips/tooltip-layer.tsx";
import { WorkspaceProvider } from "../workspace/store/workspace-context.tsx";
import { Answers } from "./answers.tsx";
import { store } from "./store.ts";
import "../workspace/kit/base.css";
import "../workspace/kit/controls.css";
import "./transcript.css";

/** The address says how it looks: `?theme=dark&dir=rtl`. */
const choices = new URLSearchParams(location.search);
document.documentElement.dataset.theme = choices.get("theme") ?? "light";
document.documentElement.dir = choices.get("dir") ?? "ltr";

const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <WorkspaceProvider store={store}>
      <MenuHost>
        <main className="conversation">
          <Answers />
        </main>
      </MenuHost>
      <TooltipLayer />
    </WorkspaceProvider>,
  );
}
