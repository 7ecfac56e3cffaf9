/** What pages do, in the words of tests that know no routes. */
export const pageActions = {
  list: "GET /v1/sessions",
  get: "GET /v1/sessions/:chat",
  create: "PUT /v1/sessions/:chat",
  update: "PATCH /v1/sessions/:chat",
  delete: "DELETE /v1/sessions/:chat",
  send: "POST /v1/sessions/:chat/turns",
  interrupt: "POST /v1/sessions/:chat/interrupt",
  steer: "POST /v1/sessions/:chat/steer",
  answer: "POST /v1/requests/:request/answer",
  queue: "POST /v1/sessions/:chat/queue",
  unqueue: "POST /v1/sessions/:chat/queue",
  action: "POST /v1/sessions/:chat/actions",
  saveDrafts: "PATCH /v1/workspace/drafts",
} as const;

export type PageAction = keyof typeof pageActions;
