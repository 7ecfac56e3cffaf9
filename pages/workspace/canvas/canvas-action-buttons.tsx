import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { IconButton } from "../kit/icon-button.tsx";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import {
  actionCapacity,
  canvasActionList,
  type HeaderMeasures,
  mostInlineActions,
  sharedOut,
} from "./canvas-actions.ts";
import type { PanelModel } from "./panel-model.ts";
import { usePanelTools } from "./panel-tools.ts";

/** What can be done with the shown item: as many buttons as have room, and a menu for the others. */
export function CanvasActions({ model }: { model: PanelModel }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const { identity, projects } = snapshot;
  const tools = usePanelTools();
  const place = useRef<HTMLDivElement>(null);
  const actions = canvasActionList({ store, t, model, tools, workspace: { identity, projects } });
  const { inline, more } = sharedOut(actions, useCapacity(place, actions.length));
  if (actions.length === 0) return null;
  return (
    <div ref={place} className="canvas-artifact-actions">
      {inline.map(({ id, icon, label, action }) => (
        <IconButton key={id} data-canvas-action={id} icon={icon} label={label} onClick={action} />
      ))}
      {more.length > 0 && (
        <IconButton
          id="canvasMenuBtn"
          icon="moreVert"
          label={t("chatMenu.more")}
          aria-haspopup="menu"
          aria-expanded="false"
          onClick={(event) => openMenu(event.currentTarget, more, false, true)}
        />
      )}
    </div>
  );
}

function useCapacity(place: RefObject<HTMLDivElement | null>, count: number): number {
  const [capacity, setCapacity] = useState(mostInlineActions);
  useLayoutEffect(() => {
    const header = place.current?.closest<HTMLElement>(".canvas-header");
    if (!header) return undefined;
    const measure = () => {
      const measures = place.current && measuresOf(header, place.current);
      if (measures) setCapacity(actionCapacity(measures));
    };
    measure();
    const observer = new ResizeObserver(measure);
    for (const part of [header, ...header.children]) observer.observe(part);
    return () => observer.disconnect();
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the buttons take another room
  }, [place, count]);
  return capacity;
}

/** As much of its title as the shown tab must keep, in pixels. */
const leastTitle = 52;

const widthOf = (element: Element) => element.getBoundingClientRect().width;
const gapOf = (element: Element) => Number.parseFloat(getComputedStyle(element).columnGap) || 0;

function paddingOf(element: Element): number {
  const { paddingLeft, paddingRight } = getComputedStyle(element);
  return Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight) || 0;
}

function measuresOf(header: HTMLElement, actions: HTMLElement): HeaderMeasures | undefined {
  const [titles, controls] = header.children;
  const tab = header.querySelector(".active > .canvas-open-tab-btn");
  const title = tab?.querySelector(".canvas-title-text");
  const button = actions.firstElementChild?.getBoundingClientRect().width;
  if (!titles || !controls || !tab || !title || !button || !header.clientWidth) return undefined;
  const others = [...tab.children].filter((child) => child !== title);
  const switcher = titles.querySelector(".canvas-switcher-btn");
  return {
    header: header.clientWidth - paddingOf(header),
    headerGap: gapOf(header),
    tabs:
      paddingOf(tab) +
      others.reduce((sum, child) => sum + widthOf(child) + gapOf(tab), 0) +
      Math.min(leastTitle, title.scrollWidth) +
      (switcher ? widthOf(switcher) + gapOf(titles) : 0),
    others: widthOf(controls) - widthOf(actions),
    button,
    gap: gapOf(actions),
  };
}
