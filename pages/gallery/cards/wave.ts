const rate = 8000;

/** A sound that swells and fades, as the address of a WAV file. */
export function wave(seconds: number): string {
  const count = seconds * rate;
  const bytes = new Uint8Array(44 + count);
  const view = new DataView(bytes.buffer);
  const write = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at);
  write(0, "RIFF");
  view.setUint32(4, 36 + count, true);
  write(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate, true);
  view.setUint16(32, 1, true);
  view.setUint16(34, 8, true);
  write(36, "data");
  view.setUint32(40, count, true);
  for (let index = 0; index < count; index++) {
    const loudness = Math.sin((index / count) * Math.PI) * Math.abs(Math.sin(index / 900));
    bytes[44 + index] = 128 + 100 * loudness * Math.sin(index / 4);
  }
  let binary = "";
  for (const byte of bytes) binary += String.fromCharCode(byte);
  return `data:audio/wav;base64,${btoa(binary)}`;
}
