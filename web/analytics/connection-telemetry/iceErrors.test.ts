/*
 * Fills the error list to its limit and then repeats an error that is already in it.
 */
import { expect, test } from "vitest";
import { addIceCandidateError, type IceErrorRecord } from "./iceErrors";

test("the ninth distinct gathering error is dropped, a repeat is counted", () => {
  const errors: IceErrorRecord[] = [];
  // Codes 700 to 708 are nine distinct errors, and the default limit is eight.
  for (let errorCode = 700; errorCode < 709; errorCode += 1) addIceCandidateError(errors, { errorCode });
  // The repeat is counted although the list is full, and its text isn't added to the existing
  // record.
  addIceCandidateError(errors, { errorCode: 700, errorText: "ann@example.com" });
  expect(errors).toHaveLength(8);
  expect(errors[0]).toEqual({ errorCode: 700, count: 2 });
});
