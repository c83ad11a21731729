// Stands in for parts of packages that no test needs.
export default {}
