/** The key of a category in focus zones and their memory. */
export const categoryKey = (categoryId: number | null) => (categoryId === null ? 'all' : String(categoryId))

export const categoryOfKey = (key: string) => (key === 'all' ? null : Number(key))
