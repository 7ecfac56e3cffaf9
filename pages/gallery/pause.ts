/** What the gallery shows takes its time, as real work does. */
export const pause = (milliseconds: number) =>
  new Promise((resolve) => {
    setTimeout(resolve, milliseconds);
  });
