type Hook = () => Promise<unknown>;

const hooks = new Set<Hook>();

/** Longer than this no menu waits for a page that prepares itself. */
const longestWait = 250;

/**
 * Adds a function that prepares the page before a menu or dialog covers part of it. Gives the
 * function that removes it again.
 */
export function registerMenuCloseGuard(hook: Hook): () => void {
  hooks.add(hook);
  return () => {
    hooks.delete(hook);
  };
}

/** Settles when the page is ready to be covered; nothing when it is already. */
export function pagePrepared(): Promise<unknown> | undefined {
  if (hooks.size === 0) return undefined;
  const settled = Promise.allSettled([...hooks].map(async (hook) => hook()));
  const waited = new Promise((resolve) => {
    setTimeout(resolve, longestWait);
  });
  return Promise.race([settled, waited]);
}
