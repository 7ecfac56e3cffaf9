import { expect, test } from "vitest";
import { readThreadNews } from "./thread-news.ts";

test.each([
  [
    "unexpected status 503 Service Unavailable: [zundra:quota] Too busy., url: http://127.0.0.1:1/v1/responses",
    "[zundra:quota] Too busy.",
  ],
  [
    "unexpected status 401 Unauthorized: No, url: https://a.test",
    "unexpected status 401 Unauthorized: No, url: https://a.test",
  ],
  ["stream disconnected", "stream disconnected"],
])(
  "a failed turn says why, in the gateway's words where they are its own: %s",
  (message, error) => {
    const turn = { id: "turn", status: "failed", error: { message } };
    expect(readThreadNews({ method: "turn/completed", params: { turn } })).toMatchObject({ error });
  },
);
