/** A text in which Arabic and Persian keyboards have written "123" as "١٢٣" or "۱۲۳". */
export function plainDigits(text: string): string {
  return text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16));
}
