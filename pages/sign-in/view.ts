import mark from "./mark.svg?no-inline";

type Attributes = Record<string, string>;

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes,
  ...children: readonly (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value);
  made.append(...children);
  return made;
}

export interface View {
  heading: string;
  subtitle: string;
  status?: string;
  actions?: readonly HTMLElement[];
}

/** What can change in a view that is shown. */
export interface ShownView {
  heading: HTMLElement;
  subtitle: HTMLElement;
  status: HTMLElement;
}

export function show(root: HTMLElement, view: View): ShownView {
  const heading = element("h1", {}, view.heading);
  const subtitle = element("p", { class: "subtitle" }, view.subtitle);
  const status = element("p", { id: "status", role: "status", "aria-live": "polite" });
  const actions = view.actions ?? [];
  root.replaceChildren(
    element(
      "section",
      { class: "sign-in" },
      element(
        "div",
        { class: "hero", "aria-hidden": "true" },
        element("img", { src: mark, alt: "Zundra" }),
      ),
      heading,
      subtitle,
      ...(actions.length > 0 ? [element("div", { class: "actions" }, ...actions)] : []),
      status,
    ),
  );
  status.textContent = view.status ?? "";
  return { heading, subtitle, status };
}
