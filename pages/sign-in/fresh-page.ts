// Some browsers keep a page while the user is elsewhere. On the way back it would still wait to be left.
addEventListener("pageshow", ({ persisted }) => {
  if (persisted) location.reload();
});
