/** What audio worklets have, and pages don't. */
declare const sampleRate: number;
declare function registerProcessor(name: string, processor: new () => unknown): void;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}

/** Samples a second, as those who recognise speech want them. */
const outputRate = 16_000;
/** Samples of 20 ms. */
const frameLength = 320;

/**
 * Makes frames of 16-bit samples of what a microphone hears. Each sample is the mean of those that have come since the
 * last one.
 */
export class ZundraVoiceInput extends AudioWorkletProcessor {
  /** How much of the next sample has come, in parts of the microphone's rate. */
  #phase = 0;
  #sum = 0;
  #samples = 0;
  #frame = new Int16Array(frameLength);
  #at = 0;

  /** Called with each block of sound; `true`: with the next one, too. */
  process([input]: readonly Float32Array[][]): true {
    for (const sample of input?.[0] ?? []) {
      this.#phase += outputRate;
      this.#sum += sample;
      this.#samples += 1;
      if (this.#phase >= sampleRate) this.#put(this.#sum / this.#samples);
    }
    return true;
  }

  #put(mean: number): void {
    this.#phase -= sampleRate;
    this.#sum = 0;
    this.#samples = 0;
    const level = Math.max(-1, Math.min(1, mean));
    this.#frame[this.#at] = Math.round(level * (level < 0 ? 32_768 : 32_767));
    this.#at += 1;
    if (this.#at < frameLength) return;
    const { buffer } = this.#frame;
    this.port.postMessage(buffer, [buffer]);
    this.#frame = new Int16Array(frameLength);
    this.#at = 0;
  }
}

registerProcessor("zundra-voice-input", ZundraVoiceInput);
