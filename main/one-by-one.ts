/** Runs an operation when all earlier ones of the same line have ended. A failure is its caller's alone. */
export type OneByOne = <Result>(operation: () => Result | Promise<Result>) => Promise<Result>;

export function oneByOne(): OneByOne {
  let last: Promise<unknown> = Promise.resolve();
  return (operation) => {
    const outcome = last.then(operation);
    last = outcome.catch(() => {});
    return outcome;
  };
}
