import { cssTransition } from "react-toastify/unstyled";

export const toastTransition = cssTransition({
  enter: "animate-appear",
  exit: "animate-vanish",
  collapseDuration: 160,
});
