type Compress = (bytes: Uint8Array, level: number) => Uint8Array;

/** In milliseconds. */
const patience = 12_000;
let loading: Promise<Compress> | undefined;

/** Fetched when the first folder goes up. */
export function loadZstd(): Promise<Compress> {
  loading ??= load().catch((error: unknown) => {
    loading = undefined;
    throw new Error("compression_unavailable", { cause: error });
  });
  return loading;
}

async function load(): Promise<Compress> {
  const { init, compress } = await import("@bokuweb/zstd-wasm");
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error("It takes too long to load.")), patience);
  });
  try {
    await Promise.race([init(), late]);
    return compress;
  } finally {
    clearTimeout(timer);
  }
}
