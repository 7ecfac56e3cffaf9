/** A page that a search has found. */
export interface WebSearchSource {
  url: string;
  title?: string;
  [more: string]: unknown;
}

/** What a local gateway tells of a search, beside the agent's own events. */
export interface WebSearchEntry {
  /** That of the agent's own item for this search, where it has one. */
  id: string;
  query?: string;
  queries?: string[];
  /** What the model read out of the pages. */
  text?: string;
  sources: WebSearchSource[];
  /** "completed" once the search is done. */
  status?: string;
}
