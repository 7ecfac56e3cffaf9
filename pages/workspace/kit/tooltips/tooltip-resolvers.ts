type Resolver = (rect: DOMRect) => unknown;

const resolvers = new Set<Resolver>();

/** Longer than this no tooltip waits for the page below it; in milliseconds. */
const longestWait = 200;

/** Adds a function that is told where a tooltip will show, and may ask to wait for it. */
export function registerTooltipResolver(resolver: Resolver): () => void {
  resolvers.add(resolver);
  return () => {
    resolvers.delete(resolver);
  };
}

/** Settles when the page below the tooltip is ready; nothing when nobody needs time. */
export function placePrepared(rect: DOMRect): Promise<unknown> | undefined {
  const answers = [...resolvers].map((resolver) => resolver(rect));
  const waiting = answers.filter((answer) => answer instanceof Promise);
  if (waiting.length === 0) return undefined;
  const waited = new Promise((resolve) => {
    setTimeout(resolve, longestWait);
  });
  return Promise.race([Promise.allSettled(waiting), waited]);
}
