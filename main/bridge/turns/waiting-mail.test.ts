import { expect, test, vi } from "vitest";
import { WaitingMail } from "./waiting-mail.ts";

test("mail is asked for when there is some, and nothing of it is lost on its way to the agent", async () => {
  const mail = new WaitingMail();
  const ask = vi.fn<() => Promise<string>>();
  expect(await mail.take(ask)).toMatchObject({ text: "" });
  expect(ask).not.toHaveBeenCalled();

  mail.notice();
  ask.mockRejectedValueOnce(new Error("unavailable")).mockResolvedValue("one");
  await expect(mail.take(ask)).rejects.toThrow("unavailable");
  const { text, putBack } = await mail.take(ask);
  expect(text).toBe("one");
  putBack();
  mail.notice();
  ask.mockResolvedValue("two");
  expect(await mail.take(ask)).toMatchObject({ text: "one\n\ntwo" });
});
