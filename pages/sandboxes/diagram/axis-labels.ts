/** Takes out the labels of a plan's time axis that would run into the one before them. */
export function withRoomyAxis(svg: string): string {
  const drawing = document.createElement("div");
  drawing.innerHTML = svg;
  document.body.append(drawing);
  for (const axis of drawing.querySelectorAll(".grid")) {
    let taken = -Infinity;
    for (const label of axis.querySelectorAll(".tick text")) {
      const { left, right, height } = label.getBoundingClientRect();
      if (left < taken + height / 2) label.remove();
      else taken = right;
    }
  }
  drawing.remove();
  return drawing.innerHTML;
}
