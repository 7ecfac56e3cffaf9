import { beforeEach, expect, test, vi } from "vitest";

/** A worklet that has heard a second of one level: the frames that it gave. */
async function heard(level: number, sampleRate: number): Promise<Int16Array[]> {
  const frames: Int16Array[] = [];
  let make: (new () => { process: (inputs: Float32Array[][]) => boolean }) | undefined;
  vi.stubGlobal("sampleRate", sampleRate);
  vi.stubGlobal(
    "AudioWorkletProcessor",
    class {
      port = { postMessage: (buffer: ArrayBuffer) => frames.push(new Int16Array(buffer)) };
    },
  );
  vi.stubGlobal("registerProcessor", (_name: string, processor: typeof make) => {
    make = processor;
  });
  await import("./voice-input-worklet.ts");
  const worklet = make && new make();
  worklet?.process([]);
  for (let at = 0; at < sampleRate; at += 100) {
    expect(worklet?.process([[new Float32Array(100).fill(level)]])).toBe(true);
  }
  return frames;
}

beforeEach(() => {
  vi.resetModules();
  return () => vi.unstubAllGlobals();
});

test.each([
  [0.5, 48_000, 16_384],
  [-1, 48_000, -32_768],
  [3, 44_100, 32_767],
])("a second of %s at %s Hz becomes 50 frames of %s", async (level, rate, sample) => {
  const frames = await heard(level, rate);
  expect(frames).toHaveLength(50);
  for (const frame of frames) expect(frame).toEqual(new Int16Array(320).fill(sample));
});
