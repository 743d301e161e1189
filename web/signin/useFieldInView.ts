import { useEffect } from "react";

const centre = (element: Element) => element.scrollIntoView({ behavior: "smooth", block: "center" });

/** On phones the keyboard covers the form: once it is open, the field in use goes to the middle. */
export function useFieldInView(isSmallDevice: boolean) {
  useEffect(() => {
    if (!isSmallDevice) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const keepInView = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        if (document.activeElement instanceof HTMLInputElement) centre(document.activeElement);
      }, 100);
    };
    window.addEventListener("resize", keepInView);
    return () => {
      clearTimeout(timer);
      window.removeEventListener("resize", keepInView);
    };
  }, [isSmallDevice]);

  return (field: Element) => {
    if (isSmallDevice) setTimeout(() => centre(field), 300);
  };
}
