/** What passes between a page and the sandbox that draws its diagrams. */

/** The colours of the page that will show the diagram, as CSS writes them. */
export interface DiagramColours {
  ground: string;
  /** Of what stands on the ground: the nodes. */
  inset: string;
  text: string;
  soft: string;
  border: string;
  isDark: boolean;
}

export interface DiagramRequest {
  type: "zundra:diagram-render";
  id: string;
  source: string;
  colours: DiagramColours;
}

export type DiagramResult =
  | { type: "zundra:diagram-result"; id: string; status: "ready"; svg: string }
  | { type: "zundra:diagram-result"; id: string; status: "error" };

/** More is no diagram that anybody could read. */
const longestDiagram = 50_000;
const longestId = 100;

const fieldsOf = (message: unknown) => (message ?? {}) as Readonly<Record<string, unknown>>;

export function readDiagramRequest(message: unknown): DiagramRequest | undefined {
  const { type, id, source, colours } = fieldsOf(message);
  const isRequest =
    type === "zundra:diagram-render" &&
    typeof id === "string" &&
    id.length <= longestId &&
    typeof source === "string" &&
    source.length <= longestDiagram &&
    typeof colours === "object" &&
    colours !== null;
  return isRequest ? (message as DiagramRequest) : undefined;
}

export function readDiagramResult(message: unknown): DiagramResult | undefined {
  const { type, id, status, svg } = fieldsOf(message);
  if (type !== "zundra:diagram-result" || typeof id !== "string") return undefined;
  if (status === "ready" && typeof svg === "string") return { type, id, status, svg };
  return { type, id, status: "error" };
}
