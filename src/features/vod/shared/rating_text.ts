/** A provider's rating as it is shown: "8,5" becomes "8.5". Null for "N/A", "PG" and numbers above 10. */
export function formatRatingText(rating: string | null): string | null {
  const text = rating?.trim()
  if (!text) return null
  const value = Number(text.replaceAll(',', '.').split(' ', 1)[0])
  if (Number.isNaN(value)) return /^\d/.test(text) ? text : null
  return value >= 0.05 && value <= 10 ? value.toFixed(1) : null
}
