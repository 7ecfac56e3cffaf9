export const waveformBars = 68;
const heights = { least: 3, most: 22 };

async function bytesOf(address: string): Promise<ArrayBuffer> {
  if (address.startsWith("blob:")) {
    const response = await fetch(address);
    if (!response.ok) throw new Error("Audio blob unavailable");
    return response.arrayBuffer();
  }
  const binary = atob(address.slice(address.indexOf(",") + 1));
  return Uint8Array.from(binary, (character) => character.charCodeAt(0)).buffer;
}

/** How loud each of many parts is, from 0 to 1. */
function loudnessOf(channels: readonly Float32Array[], count = waveformBars): number[] {
  const bars = Array.from({ length: count }, () => 0);
  for (const channel of channels) {
    for (let index = 0; index < channel.length; index++) {
      const bar = Math.floor((index * count) / channel.length);
      const loudness = Math.abs(channel[index] ?? 0);
      if (loudness > (bars[bar] ?? 0)) bars[bar] = loudness;
    }
  }
  return bars;
}

/** The heights of the bars that stand for a sound, in pixels. */
export async function audioWaveform(address: string): Promise<number[]> {
  const context = new OfflineAudioContext(1, 1, 8000);
  const sound = await context.decodeAudioData(await bytesOf(address));
  const channels = Array.from({ length: sound.numberOfChannels }, (_, index) =>
    sound.getChannelData(index),
  );
  const bars = loudnessOf(channels);
  const peak = Math.max(0.001, ...bars);
  return bars.map((loudness) => Math.max(heights.least, (heights.most * loudness) / peak));
}
