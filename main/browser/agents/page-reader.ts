import type { PageControl, PageReferences } from "./page-references.ts";

/** Asks the page's debugging protocol. */
export type Send = <Result = unknown>(
  method: string,
  params?: Record<string, unknown>,
) => Promise<Result>;

interface Value {
  value?: unknown;
}

/** What a screen reader would be told of a node. */
interface AccessibleNode {
  nodeId: string;
  ignored: boolean;
  role?: Value;
  name?: Value;
  value?: Value;
  properties?: { name: string; value: Value }[];
  childIds?: string[];
  backendDOMNodeId?: number;
}

const longestText = 12_000;
const longestValue = 120;
/** So many nodes are asked for ahead of being read. */
const ahead = 24;

const interactive = new Set(
  (
    "button link textbox searchbox combobox checkbox radio switch slider spinbutton " +
    "menuitem menuitemcheckbox menuitemradio tab option treeitem"
  ).split(" "),
);
const small = new Set([
  ...interactive,
  ..."paragraph heading listitem cell gridcell columnheader rowheader row LabelText".split(" "),
]);
const silent = new Set(["generic", "none", "InlineTextBox"]);

/** On one line, and not too long. */
export const cleanText = (value: unknown, length = 240): string =>
  (typeof value === "string" || typeof value === "number" || typeof value === "boolean"
    ? String(value)
    : ""
  )
    // eslint-disable-next-line no-control-regex
    .replace(/[\u0000-\u001f\u007f]/g, " ")
    .slice(0, length);

/**
 * The page as text: a line for each control and each piece of text. Large pages are read only as far as the text
 * reaches.
 */
export async function readPage(
  send: Send,
  references: PageReferences,
  heading: string,
): Promise<{ text: string; controls: ReadonlyMap<string, PageControl> }> {
  const lines = [heading];
  const controls = new Map<string, PageControl>();
  let length = heading.length;
  for await (const node of nodesOf(send)) {
    const line = lineOf(node, references, controls);
    if (line === undefined) continue;
    lines.push(line);
    length += line.length + 1;
    if (length <= longestText) continue;
    lines.push("[Snapshot truncated; scroll for more content]");
    break;
  }
  return { text: lines.join("\n"), controls };
}

function lineOf(
  node: AccessibleNode,
  references: PageReferences,
  controls: Map<string, PageControl>,
): string | undefined {
  if (node.ignored) return undefined;
  const role = cleanText(node.role?.value);
  const name = cleanText(node.name?.value);
  const property = (wanted: string) =>
    node.properties?.find((one) => one.name === wanted)?.value.value;
  const backendNodeId = node.backendDOMNodeId;
  const isActionable =
    interactive.has(role) || (backendNodeId !== undefined && property("focusable") === true);
  if (!isActionable && (name === "" || silent.has(role))) return undefined;
  const disabled = property("disabled") === true;
  let line = "  ";
  if (isActionable && backendNodeId !== undefined) {
    const reference = references.nameOf(backendNodeId);
    controls.set(reference, { backendNodeId, role, name, disabled });
    line += `${reference} `;
  }
  line += `[${role}${name && ` ${JSON.stringify(name)}`}]`;
  const value = cleanText(node.value?.value, longestValue);
  // The browser gives what is in a password field as dots.
  if (value && !/^[•●*]+$/.test(value)) line += ` value=${JSON.stringify(value)}`;
  if (disabled) line += " disabled";
  const checked = property("checked");
  if (checked !== undefined) line += ` checked=${cleanText(checked)}`;
  return line;
}

/** In the order of the page. */
async function* nodesOf(send: Send): AsyncGenerator<AccessibleNode> {
  const known = new Map<string, AccessibleNode>();
  const asked = new Map<string, Promise<void>>();
  const read = async (id: string) => {
    let node = known.get(id);
    if (!node) {
      const request = { backendNodeId: Number(id), fetchRelatives: false };
      const answer = send<{ nodes: AccessibleNode[] }>("Accessibility.getPartialAXTree", request);
      // It may have left the page by now.
      node = (await answer.catch(() => undefined))?.nodes[0];
      if (!node) return;
      known.set(id, node);
    }
    const { childIds = [] } = node;
    if (!isSmall(node) || childIds.every((child) => known.has(child))) return;
    const { nodes } = await send<{ nodes: AccessibleNode[] }>("Accessibility.getChildAXNodes", {
      id,
    });
    for (const child of nodes) known.set(child.nodeId, child);
  };
  const ask = (id: string): Promise<void> => {
    let answer = asked.get(id);
    if (!answer) {
      answer = read(id);
      // Nobody may get as far as to wait for it.
      answer.catch(() => {});
      asked.set(id, answer);
    }
    return answer;
  };

  const { node: root } = await send<{ node: AccessibleNode }>("Accessibility.getRootAXNode");
  known.set(root.nodeId, root);
  const waiting = [root.nodeId];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    const own = ask(id);
    for (const next of waiting.slice(-ahead)) void ask(next);
    await own;
    const node = known.get(id);
    if (!node) continue;
    yield node;
    if (node.role?.value !== "StaticText") waiting.push(...(node.childIds ?? []).toReversed());
  }
}

/**
 * Whether to ask for all children at once. Where thousands may come, they are asked for one by one, as far as the
 * text reaches. That works only for those that stand for an element: they bear its number.
 */
function isSmall({ role, childIds = [] }: AccessibleNode): boolean {
  if (role?.value === "StaticText") return false;
  return small.has(String(role?.value)) || childIds.some((id) => !(Number(id) > 0));
}
