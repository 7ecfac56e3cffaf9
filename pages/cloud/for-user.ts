/** An error whose message is written for the user, who sees it as it stands. */
export const forUser = (message: string): Error =>
  Object.assign(new Error(message), { userFacing: true });
