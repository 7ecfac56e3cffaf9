/**
 * React sets the whole text of a node anew when it has grown, and the browser then forgets what was
 * selected in it. The last text below an element gets its new end instead.
 */
export function keepGrowingText(element: Element): void {
  let last: Node = element;
  while (last.lastChild) last = last.lastChild;
  if (!(last instanceof Text) || Object.hasOwn(last, "nodeValue")) return;
  Object.defineProperty(last, "nodeValue", {
    get(this: Text) {
      return this.data;
    },
    set(this: Text, text: string) {
      if (text.startsWith(this.data)) this.appendData(text.slice(this.length));
      else this.data = text;
    },
  });
}
