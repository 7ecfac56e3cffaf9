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
/** So many nodes are asked for their children ahead of being read. */
const ahead = 24;

const interactive = new Set(
  (
    "button link textbox searchbox combobox checkbox radio switch slider spinbutton " +
    "menuitem menuitemcheckbox menuitemradio tab option treeitem"
  ).split(" "),
);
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
  const childrenOf = ({ childIds = [] }: AccessibleNode) =>
    childIds.flatMap((id) => known.get(id) ?? []);
  const read = async (id: string) => {
    const { nodes } = await send<{ nodes: AccessibleNode[] }>("Accessibility.getChildAXNodes", {
      id,
    });
    for (const child of nodes) known.set(child.nodeId, child);
  };
  const ask = (node: AccessibleNode): Promise<void> => {
    const { nodeId, childIds = [] } = node;
    if (childIds.length === 0 || node.role?.value === "StaticText") return Promise.resolve();
    if (childIds.every((id) => known.has(id))) return Promise.resolve();
    let answer = asked.get(nodeId);
    if (!answer) {
      answer = read(nodeId);
      // Nobody may get as far as to wait for it.
      answer.catch(() => {});
      asked.set(nodeId, answer);
    }
    return answer;
  };

  const { node: root } = await send<{ node: AccessibleNode }>("Accessibility.getRootAXNode");
  const waiting = [root];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    yield node;
    const own = ask(node);
    for (const next of waiting.slice(-ahead)) void ask(next);
    await own;
    waiting.push(...childrenOf(node).toReversed());
  }
}
