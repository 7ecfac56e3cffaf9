/**
 * Small changes that filter lists may ask for by name, with arguments. They run among a page's own scripts, so
 * the lists bring no code: only what stands here can be asked for.
 */

/** Keeps a property of the page at one of a few harmless values, whatever the page sets. */
const setConstant = `(path, text) => {
  const values = { undefined: void 0, false: false, true: true, null: null, "''": "", emptyObj: {}, emptyArr: [],
    noopFunc() {}, trueFunc: () => true, falseFunc: () => false };
  if (!Object.hasOwn(values, text) && !/^\\d{1,5}$/.test(text)) return;
  const value = Object.hasOwn(values, text) ? values[text] : Number(text);
  const hold = (owner, [name, ...rest]) => {
    if (rest.length === 0) {
      Object.defineProperty(owner, name, { configurable: true, get: () => value, set() {} });
      return;
    }
    const before = Object.getOwnPropertyDescriptor(owner, name);
    let held = owner[name];
    const take = (next) => {
      held = next;
      before?.set?.(next);
      if (next instanceof Object) hold(next, rest);
    };
    Object.defineProperty(owner, name, { configurable: true, get: () => held, set: take });
    if (held !== undefined) take(held);
  };
  hold(window, path.split("."));
}`;

/** Takes parts out of all data that the page reads. */
const jsonPrune = `(unwanted) => {
  const paths = unwanted.split(/\\s+/).filter(Boolean).map((path) => path.split("."));
  const remove = (data, [name, ...rest]) => {
    if (!(data instanceof Object)) return;
    if (name === "[]" || name === "*") for (const part of Object.values(data)) remove(part, rest);
    else if (rest.length > 0) remove(data[name], rest);
    else delete data[name];
  };
  const pruned = (data) => {
    for (const path of paths) remove(data, path);
    return data;
  };
  const { parse } = JSON;
  JSON.parse = (...args) => pruned(parse(...args));
  const { json } = Response.prototype;
  Response.prototype.json = function () { return json.call(this).then(pruned); };
}`;

const scriptlets: Readonly<Record<string, string>> = {
  "set-constant": setConstant,
  set: setConstant,
  "json-prune": jsonPrune,
};

/** A script that does it, or nothing where the name isn't known. */
export function scriptletCall(name: string, args: readonly string[]): string | undefined {
  const key = name.replace(/\.js$/, "");
  const body = Object.hasOwn(scriptlets, key) ? scriptlets[key] : undefined;
  return body && `(${body})(${args.map((arg) => JSON.stringify(arg)).join(", ")})`;
}
