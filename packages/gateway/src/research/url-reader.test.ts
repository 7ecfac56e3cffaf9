import { CancelledError } from "@zundra/system/limits";
import { expect, test, vi } from "vitest";
import type { GoogleClient } from "./google-client.ts";
import { createPublicWeb, type PublicWeb } from "./public-web.ts";
import type { Research } from "./research.ts";
import { runGeminiUrlReader, type UrlReaderOptions } from "./url-reader.ts";

function reader(
  web: PublicWeb,
  research: Partial<Research> = {},
  options: Partial<UrlReaderOptions> = {},
) {
  const generateContent = vi.fn<GoogleClient["generateContent"]>(() => Promise.resolve({}));
  const read = (url: string, signal = new AbortController().signal) =>
    runGeminiUrlReader(
      { ...research, web } as Research,
      [url],
      "",
      { generateContent } as unknown as GoogleClient,
      "model",
      signal,
      () => undefined,
      {
        transport: "mcp",
        mode: "auto",
        position: 0,
        length: 1_000,
        urlContextFallback: true,
        onGoogleRequest: () => undefined,
        ...options,
      },
    );
  return { read, generateContent };
}

test.each(["http://192.168.0.1/?token=secret", "http://localhost:3000/", "no address"])(
  "Google is not told of %s either",
  async (url) => {
    const { read, generateContent } = reader(createPublicWeb());
    const answer = await read(url);
    expect(answer).toMatchObject({ items: [{ retrievalStatus: "blocked" }], usedGoogleApi: false });
    expect(answer.text).toContain("Only pages of the public web can be read.");
    expect(generateContent).not.toHaveBeenCalled();
  },
);

test("a reading that is cancelled leaves no failure behind that nobody hears", async () => {
  const caller = new AbortController();
  const { read } = reader({
    read: (_address, { signal }) =>
      new Promise((_resolve, reject) => {
        signal?.addEventListener("abort", () => reject(signal.reason as Error));
      }),
  });
  const unheard = vi.fn<() => void>();
  process.on("unhandledRejection", unheard);
  const reading = read("https://news.ycombinator.com/item?id=1", caller.signal);
  caller.abort(new CancelledError("The turn ended."));
  await expect(reading).rejects.toThrow("The turn ended.");
  await new Promise((resolve) => setImmediate(resolve));
  process.off("unhandledRejection", unheard);
  expect(unheard).not.toHaveBeenCalled();
});

test("a document on the web is read as one", async () => {
  const type = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
  const address = "https://example.org/birds.docx";
  const { read } = reader(
    { read: () => Promise.resolve({ address, type, bytes: Buffer.from("PK"), isCut: false }) },
    { readDocument: () => Promise.resolve({ text: "They dive.", truncated: false }) },
  );
  expect((await read(address)).text).toContain("They dive.");
});

test("a long page comes whole, part by part", async () => {
  const address = "https://example.org/long.txt";
  const whole = Array.from({ length: 100 }, (_, line) => `Zeile ${line}: größer 🦆`).join("\n");
  const web: PublicWeb = {
    read: () =>
      Promise.resolve({ address, type: "text/plain", bytes: Buffer.from(whole), isCut: false }),
  };
  const readDocument = () => Promise.resolve({ text: whole, truncated: false });
  const form = /long\.txt\n\n([^]*?)(?:\n\n\[.*position=(\d+).*\])?$/;
  const part = async (position: number): Promise<readonly string[]> => {
    const { read } = reader(web, { readDocument }, { mode: "source", position });
    const { text } = await read(address);
    expect(Buffer.byteLength(text)).toBeLessThan(1_200);
    return form.exec(text) ?? [];
  };
  let read = "";
  let position: string | undefined = "0";
  while (position) {
    const [, text = "", next] = await part(Number(position));
    read += text;
    position = next;
  }
  expect(read).toBe(whole);
});
