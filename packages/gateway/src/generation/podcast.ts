import type { PodcastTurn } from "@zundra/protocol/tool-finds/podcasts";
import { isRecord, recordsIn, textOf, trimmedText } from "@zundra/protocol/values";
import { askModel, jsonIn, type Trouble, troubleOf } from "../research/ask.ts";
import type { GoogleClient } from "../research/google-client.ts";

export interface PodcastOptions {
  title?: string;
  hostA?: string;
  hostB?: string;
  language?: string;
  durationMinutes?: number;
  onProgress: (stage: string) => void;
}

export interface PodcastAnswer extends Trouble {
  /** A WAV file. */
  audioB64?: string;
  title?: string;
  subtitle?: string;
  turns?: PodcastTurn[];
  transcriptText?: string;
  durationSeconds?: number;
  /** The sound ends before the script. */
  partialFailure?: boolean;
}

const speechModel = "gemini-2.5-flash-preview-tts";
const voices = ["Kore", "Puck"] as const;
/** Words that people speak in a minute. */
const pace = 150;

const scriptForm = {
  type: "object",
  properties: {
    title: { type: "string" },
    subtitle: { type: "string" },
    turns: {
      type: "array",
      items: {
        type: "object",
        properties: { speaker: { type: "string" }, text: { type: "string" } },
        required: ["speaker", "text"],
      },
    },
  },
  required: ["title", "subtitle", "turns"],
};

/** Writes a conversation of two hosts, and speaks it. */
export async function runGeminiPodcastGeneration(
  topic: string,
  client: GoogleClient,
  model: string,
  signal: AbortSignal,
  options: PodcastOptions,
): Promise<PodcastAnswer> {
  const { hostA = "Nova", hostB = "Atlas", onProgress } = options;
  try {
    onProgress("writing");
    const script = await writeScript(topic, client, model, signal, { ...options, hostA, hostB });
    const { turns } = script;
    if (turns.length === 0)
      return { error: "No script came back.", errorCode: "speech-generation-failed" };
    onProgress("speaking");
    const transcriptText = turns.map(({ speaker, text }) => `${speaker}: ${text}`).join("\n");
    const sound = await speak(transcriptText, [hostA, hostB], client, signal);
    if (!sound) return { error: "No audio came back.", errorCode: "speech-generation-failed" };
    return {
      ...script,
      transcriptText,
      audioB64: waveFile(sound.samples, sound.rate).toString("base64"),
      durationSeconds: Math.round(sound.samples.length / 2 / sound.rate),
      ...(sound.isCut && { partialFailure: true }),
    };
  } catch (error) {
    return { ...troubleOf(error, signal), errorCode: "speech-generation-failed" };
  }
}

async function writeScript(
  topic: string,
  client: GoogleClient,
  model: string,
  signal: AbortSignal,
  { title, hostA = "", hostB = "", language, durationMinutes = 3 }: PodcastOptions,
) {
  const prompt = [
    `Write a lively podcast conversation between ${hostA} and ${hostB} of about ${Math.round(durationMinutes * pace)} words.`,
    `Language: ${language || "that of the topic"}. Only spoken words, no stage directions.`,
    title && `Title: ${title}`,
    `Topic:\n${topic}`,
  ];
  const question = { parts: [{ text: prompt.filter(Boolean).join("\n") }], schema: scriptForm };
  const script = jsonIn((await askModel(client, model, question, signal)).text);
  const turns = recordsIn(script.turns).map((turn, index) => ({
    // The voices go by these names.
    speaker:
      trimmedText(turn.speaker) === hostB || (trimmedText(turn.speaker) !== hostA && index % 2)
        ? hostB
        : hostA,
    text: textOf(turn.text).trim(),
  }));
  return {
    title: title || trimmedText(script.title) || "Podcast",
    subtitle: trimmedText(script.subtitle),
    turns: turns.filter(({ text }) => text),
  };
}

async function speak(
  transcript: string,
  hosts: readonly string[],
  client: GoogleClient,
  signal: AbortSignal,
): Promise<{ samples: Buffer; rate: number; isCut: boolean } | undefined> {
  const speakerVoiceConfigs = hosts.map((speaker, index) => ({
    speaker,
    voiceConfig: { prebuiltVoiceConfig: { voiceName: voices[index] } },
  }));
  const { parts, isCut } = await askModel(
    client,
    speechModel,
    {
      parts: [{ text: `Speak this conversation:\n${transcript}` }],
      config: {
        responseModalities: ["AUDIO"],
        speechConfig: { multiSpeakerVoiceConfig: { speakerVoiceConfigs } },
        thinkingConfig: undefined,
      },
    },
    signal,
  );
  const pieces = parts.flatMap(({ inlineData }) => (isRecord(inlineData) ? [inlineData] : []));
  const samples = Buffer.concat(pieces.map(({ data }) => Buffer.from(textOf(data), "base64")));
  const rate = Number(/rate=(\d+)/.exec(textOf(pieces[0]?.mimeType))?.[1] ?? 24_000);
  return samples.length > 0 ? { samples, rate, isCut } : undefined;
}

/** Samples of 16 bits in one channel, as a file that every player knows. */
export function waveFile(samples: Buffer, rate: number): Buffer {
  const head = Buffer.alloc(44);
  head.write("RIFF", 0);
  head.writeUInt32LE(36 + samples.length, 4);
  head.write("WAVEfmt ", 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE(rate * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write("data", 36);
  head.writeUInt32LE(samples.length, 40);
  return Buffer.concat([head, samples]);
}
