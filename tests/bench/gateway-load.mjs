// What stands around a gateway, in a process of its own: the model's service before it, the agent behind it.
import { createServer } from "node:http";

const chunk = JSON.stringify({
  candidates: [{ content: { role: "model", parts: [{ text: "token " }] }, index: 0 }],
  usageMetadata: { promptTokenCount: 1000, candidatesTokenCount: 10, totalTokenCount: 1010 },
});
const end = JSON.stringify({ candidates: [{ finishReason: "STOP", index: 0 }] });
const tokensPerSecond = 2000;
const pauseMs = 10;

/** Answers with as many tokens as the request's address says, at the speed of a quick model. */
const service = createServer((request, response) => {
  request.resume().on("end", () => {
    let left = Number(request.headers["x-goog-api-key"]);
    response.writeHead(200, { "content-type": "text/event-stream" });
    const speak = () => {
      const count = Math.min(left, (tokensPerSecond * pauseMs) / 1000);
      left -= count;
      response.write(`data: ${chunk}\r\n\r\n`.repeat(count));
      if (left > 0) setTimeout(speak, pauseMs);
      else response.end(`data: ${end}\r\n\r\n`);
    };
    speak();
  });
});
service.listen(0, "127.0.0.1", () => process.send(service.address().port));

process.on("message", (request) => void post(request));

/** Posts a request, and tells when the first token came and how many there were. */
async function post({ url, headers, body }) {
  const start = performance.now();
  const response = await fetch(url, { method: "POST", headers, body });
  let firstMs;
  let text = "";
  for await (const bytes of response.body) {
    text += Buffer.from(bytes).toString();
    if (text.includes("token ")) firstMs ??= performance.now() - start;
  }
  process.send({ firstMs, tokens: text.split("token ").length - 1 });
}
