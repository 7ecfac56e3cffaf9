import { expect, test } from "vitest";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { createUploadIdentity } from "./account-token.ts";
import { assistantMail } from "./assistant-mail.ts";
import { createForwarder } from "./forward-request.ts";

const cloud = serviceForTests();

test("the account's own assistant gets the mail that is connected here, and nobody else's does", async () => {
  let uid = "ben";
  const account = () => uid;
  const connected = assistantMail({
    uploadIdentity: createUploadIdentity({ account, refreshIdToken: async () => uid }),
    forward: createForwarder(cloud.service.url),
  });
  const grant = {
    uid: "ada",
    token: { access_token: "now", token_type: "Bearer", refresh_token: "later", expiry: "" },
    scopes: ["mail"],
    client_id: "client",
    client_secret: "secret",
  };
  const chief = cloud.ada.assistants.chief();
  const mail = () => cloud.ada.assistants.get(chief.id).mail;
  await expect(connected(grant)).rejects.toThrow("Workspace identity changed.");
  expect(mail()).toBeUndefined();
  uid = "ada";
  await connected(grant);
  const client = { clientId: "client", clientSecret: "secret" };
  expect(mail()).toEqual({ refreshToken: "later", scopes: ["mail"], ...client });
});
