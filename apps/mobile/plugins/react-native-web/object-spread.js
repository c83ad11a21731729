/* Stands for the helper of a compiler that knew engines without it. Every view that is drawn calls it several times. */
export default Object.assign
