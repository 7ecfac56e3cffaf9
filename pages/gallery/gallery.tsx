import { useLayoutEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { keepFocus } from "../workspace/kit/focus/keep-focus.ts";
import { MenuHost } from "../workspace/kit/menus/menu-host.tsx";
import { SelectButton } from "../workspace/kit/select-button.tsx";
import { TooltipLayer } from "../workspace/kit/tooltips/tooltip-layer.tsx";
import { useWorkspace, WorkspaceProvider } from "../workspace/store/workspace-context.tsx";
import { Colours } from "./colours.tsx";
import { Controls } from "./controls.tsx";
import { Dialogs } from "./dialogs.tsx";
import { Icons } from "./icons.tsx";
import { Menus } from "./menus.tsx";
import { store } from "./store.ts";
import { Texts } from "./texts.tsx";
import "../workspace/kit/base.css";
import "../workspace/kit/controls.css";
import "./gallery.css";

const themes = [
  { value: "light", label: "Light" },
  { value: "dark", label: "Dark" },
];

const directions = [
  { value: "ltr", label: "Left to right" },
  { value: "rtl", label: "Right to left" },
];

/** A choice that the address can make too: `?theme=dark&dir=rtl`. */
function useRootChoice(name: string, initial: string, apply: (value: string) => void) {
  const [value, setValue] = useState(
    () => new URLSearchParams(location.search).get(name) ?? initial,
  );
  useLayoutEffect(() => apply(value), [apply, value]);
  return [value, setValue] as const;
}

const applyTheme = (theme: string) => {
  document.documentElement.dataset.theme = theme;
};

const applyDirection = (direction: string) => {
  document.documentElement.dir = direction;
};

function Header() {
  const systemTheme = matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
  const [theme, setTheme] = useRootChoice("theme", systemTheme, applyTheme);
  const [direction, setDirection] = useRootChoice("dir", "ltr", applyDirection);
  return (
    <header className="gallery-header">
      <h1>Gallery</h1>
      <SelectButton label="Theme" value={theme} options={themes} onChange={setTheme} />
      <SelectButton
        label="Direction"
        value={direction}
        options={directions}
        alignEnd
        onChange={setDirection}
      />
    </header>
  );
}

function Notice() {
  const { notice } = useWorkspace().snapshot;
  return <output className="gallery-notice">{notice?.message}</output>;
}

const root = document.getElementById("root");
if (root) {
  keepFocus();
  createRoot(root).render(
    <WorkspaceProvider store={store}>
      <MenuHost>
        <Header />
        <main className="gallery">
          <Controls />
          <Menus />
          <Dialogs />
          <Texts />
          <Colours />
          <Icons />
          <Notice />
        </main>
      </MenuHost>
      <TooltipLayer />
    </WorkspaceProvider>,
  );
}
