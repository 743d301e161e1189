/** What a browser's translator has put in the place of each text. */
const translations = new WeakMap<Node, Element>();

const translationOf = (node: Node | null) => {
  const translation = node && !node.parentNode ? translations.get(node) : undefined;
  return translation?.parentNode ? translation : undefined;
};

/**
 * Browsers translate a page by replacing its text nodes with <font> elements. React keeps the former nodes: without
 * this, its next change beside one throws and takes the page away, and a text that it changes stays as it was.
 */
export function followTranslations(): void {
  const { insertBefore, removeChild } = Node.prototype;
  Node.prototype.insertBefore = function <Child extends Node>(child: Child, before: Node | null): Child {
    const isHere = !before || before.parentNode === this;
    const place = isHere ? before : translationOf(before);
    return insertBefore.call(this, child, place?.parentNode === this ? place : null) as Child;
  };
  Node.prototype.removeChild = function <Child extends Node>(child: Child): Child {
    if (child.parentNode === this) return removeChild.call(this, child) as Child;
    translationOf(child)?.remove();
    return child;
  };

  const observer = new MutationObserver((records) => {
    for (const { type, target, removedNodes, addedNodes, previousSibling, nextSibling } of records) {
      // The translator sees the new text as soon as it is back in the page.
      if (type === "characterData") translationOf(target)?.replaceWith(target);
      for (const node of removedNodes) {
        if (node.nodeName !== "#text" || node.parentNode) continue;
        const translation = [...addedNodes, previousSibling, nextSibling].find(isTranslation);
        if (!translation) continue;
        translations.set(node, translation);
        observer.observe(node, { characterData: true });
      }
    }
  });
  observer.observe(document.documentElement, { childList: true, subtree: true });
}

const isTranslation = (node: Node | null): node is Element => node?.nodeName === "FONT";
